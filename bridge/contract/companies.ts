/** Companies and their addresses. */
import { group, later } from "../operation.ts";

export const companies = group("companies", {
  list: later(),
  pickerList: later(),
  withTags: later(),
  search: later(),
  get: later(),
  create: later(),
  update: later(),
  delete: later(),
  bulkDelete: later(),
});

export const companyAddresses = group("company-addresses", {
  list: later(),
  create: later(),
  update: later(),
  makePrimary: later(),
  delete: later(),
});
