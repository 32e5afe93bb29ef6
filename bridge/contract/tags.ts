/** Tags, the activity log, saved views and custom fields. */
import { group, later } from "../operation.ts";

export const tags = group("tags", {
  list: later(),
  usage: later(),
  create: later(),
  update: later(),
  delete: later(),
  addToContact: later(),
  removeFromContact: later(),
  addToCompany: later(),
  removeFromCompany: later(),
  addToDeal: later(),
  removeFromDeal: later(),
  bulkAddToContacts: later(),
  bulkRemoveFromContacts: later(),
  setPinned: later(),
  reorder: later(),
});

export const activity = group("activity", {
  list: later(),
  listForContact: later(),
  listForCompany: later(),
});

export const savedViews = group("saved-views", {
  list: later(),
  create: later(),
  update: later(),
  delete: later(),
});

export const customFields = group("custom-fields", {
  list: later(),
  listAll: later(),
  create: later(),
  update: later(),
  delete: later(),
  reorder: later(),
  setValues: later(),
});
