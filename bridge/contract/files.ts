/** Files of records and photos of contacts. */
import type {
  ContactPhotoReply,
  ContactPhotosReply,
  FileOwner,
  RecordFileBody,
  RecordFileReply,
  RecordFilesReply,
} from "../../domain/api/files.ts";
import { forward, group, request } from "../operation.ts";

export const recordFiles = group("record-files", {
  list: request<(kind: FileOwner, recordId: string) => RecordFilesReply>(),
  add: forward<(file: RecordFileBody) => RecordFileReply>("POST /record-files"),
  rename: forward<(id: string, name: string, before: { name: string }) => RecordFileReply>(
    "PATCH /record-files/:id {name, before}",
  ),
  remove: forward<(id: string) => unknown>("DELETE /record-files/:id"),
  /** Returns a data URL. */
  image: request<(id: string, variant: "view" | "thumb") => string>(),
  bytes: request<(id: string) => Uint8Array>(),
  setThumb: forward<(id: string, picture: string) => unknown>(
    "PUT /record-files/:id/thumb {thumb_b64}",
    { channel: "record-files:thumb" },
  ),
  /** Returns the path, or null if the user cancelled. */
  save: request<(id: string, name: string) => string | null>(),
});

export const contactPhotos = group("contact-photos", {
  list: forward<() => ContactPhotosReply>("GET /contact-photos"),
  set: forward<(contactId: string, picture: string) => ContactPhotoReply>(
    "PUT /contact-photos/:contact {photo_b64}",
  ),
  remove: forward<(contactId: string) => unknown>("DELETE /contact-photos/:contact"),
});
