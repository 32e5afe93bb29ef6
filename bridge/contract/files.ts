/** Files of records and photos of contacts. */
import { group, later } from "../operation.ts";

export const recordFiles = group("record-files", {
  list: later(),
  add: later(),
  rename: later(),
  remove: later(),
  image: later(),
  bytes: later(),
  setThumb: later({ channel: "record-files:thumb" }),
  save: later(),
});

export const contactPhotos = group("contact-photos", {
  list: later(),
  set: later(),
  remove: later(),
});
