/** Files of records and photos of contacts. */
import type {
  ContactPhotoReply,
  ContactPhotosReply,
  FileOwner,
  RecordFileBody,
  RecordFileReply,
  RecordFilesReply,
} from "../../domain/api/files.ts";
import { group, passed, request } from "../operation.ts";

export const recordFiles = group("record-files", {
  list: request<(kind: FileOwner, recordId: string) => RecordFilesReply>(),
  add: passed<(file: RecordFileBody) => RecordFileReply>("POST /record-files"),
  rename: passed<(id: string, name: string, before: { name: string }) => RecordFileReply>(
    "PATCH /record-files/:id {name, before}",
  ),
  remove: passed<(id: string) => unknown>("DELETE /record-files/:id"),
  /** A data URL of the picture, or of the small one of it. */
  image: request<(id: string, variant: "view" | "thumb") => string>(),
  bytes: request<(id: string) => Uint8Array>(),
  setThumb: passed<(id: string, picture: string) => unknown>(
    "PUT /record-files/:id/thumb {thumb_b64}",
    { channel: "record-files:thumb" },
  ),
  /** Answers where it was saved, or null. */
  save: request<(id: string, name: string) => string | null>(),
});

export const contactPhotos = group("contact-photos", {
  list: passed<() => ContactPhotosReply>("GET /contact-photos"),
  set: passed<(contactId: string, picture: string) => ContactPhotoReply>(
    "PUT /contact-photos/:contact {photo_b64}",
  ),
  remove: passed<(contactId: string) => unknown>("DELETE /contact-photos/:contact"),
});
