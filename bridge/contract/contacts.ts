/** Contacts, their consent and addresses, and what was deleted lately. */
import type {
  ImportCompanyRow,
  ImportDealRow,
  ImportEntityReply,
  PreviewEntityReply,
} from "../../domain/api/data.ts";
import { group, later, request } from "../operation.ts";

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

/** Companies or deals from a file that the page has read. The rows travel as JSON that nobody parses on the way. */
export const importEntities = request<
  (
    kind: "companies" | "deals",
    rows: (ImportCompanyRow | ImportDealRow)[] | Uint8Array,
    options?: { preview?: boolean; label?: string },
  ) => Partial<PreviewEntityReply & ImportEntityReply>
>({
  channel: "import:entities",
  fill: (kind, rows, options) => [
    kind,
    rows instanceof Uint8Array ? rows : new TextEncoder().encode(JSON.stringify(rows)),
    options ?? {},
  ],
});
