/** Files of records and photos of contacts. */
import type {
  ContactPhotoReply,
  ContactPhotosReply,
  FileOwner,
  RecordFileBody,
  RecordFileReply,
  RecordFilesReply,
} from "../../domain/api/files.ts";
import { group, request } from "../operation.ts";

export const recordFiles = group("record-files", {
  list: request<(kind: FileOwner, recordId: string) => RecordFilesReply>(),
  add: request<(file: RecordFileBody) => RecordFileReply>(),
  rename: request<(id: string, name: string) => RecordFileReply>(),
  remove: request<(id: string) => unknown>(),
  /** A data URL of the picture, or of the small one of it. */
  image: request<(id: string, variant: "view" | "thumb") => string>(),
  bytes: request<(id: string) => Uint8Array>(),
  setThumb: request<(id: string, picture: string) => unknown>({ channel: "record-files:thumb" }),
  /** Answers where it was saved, or null. */
  save: request<(id: string, name: string) => string | null>(),
});

export const contactPhotos = group("contact-photos", {
  list: request<() => ContactPhotosReply>(),
  set: request<(contactId: string, picture: string) => ContactPhotoReply>(),
  remove: request<(contactId: string) => unknown>(),
});
