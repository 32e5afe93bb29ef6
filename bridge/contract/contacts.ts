/** Contacts, their consent and addresses, and what was deleted lately. */
import { group, later } from "../operation.ts";

export const contacts = group("contacts", {
  list: later(),
  get: later(),
  create: later(),
  update: later(),
  delete: later(),
  bulkDelete: later(),
  search: later(),
  pickerList: later(),
  count: later(),
  findDuplicates: later(),
  duplicateGroups: later(),
  bulkUpdate: later(),
  merge: later(),
});

export const contactConsent = group("contact-consent", {
  get: later(),
  set: later(),
  clear: later(),
});

export const contactAddresses = group("contact-addresses", {
  list: later(),
  create: later(),
  update: later(),
  makePrimary: later(),
  delete: later(),
});

export const emailPeople = group("emailPeople", {
  list: later(),
  add: later(),
});

export const recentlyDeleted = group("recentlyDeleted", {
  list: later(),
  restore: later(),
  restoreDelete: later(),
});

export const importEntities = later({ channel: "import:entities" });
