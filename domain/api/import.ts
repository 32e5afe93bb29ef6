/** What the desktop and the account service tell each other about imports. */
import type { COMPANY_FIELDS } from "../fields/companies.ts";
import type { DEAL_FIELDS } from "../fields/deals.ts";
import type { FileKey, FileTable } from "../fields/table.ts";
import type { ImportContactRow } from "../import/contacts.ts";

export interface PreviewContactsReply {
  create: number;
  update: number;
  skip: number;
  repeats_in_file: number;
  bad_emails: number;
  new_companies: number;
  named_by_phone: number;
  /** Contacts who get another name, as those have the address that a row names. */
  renamed: Renamed[];
}

export interface Renamed {
  from: string;
  to: string;
}

export interface ImportContactsBody {
  rows: ImportContactRow[];
  /** Names the import; every contact in it is tagged with it. */
  custom_name: string;
  extra_tags: string[];
  /** The id or name of a contact status for everyone whose row names none. */
  status?: string;
  /** Keys of the fields whose days stand before their months, as the rows of all requests show, or as is usual where the user is. */
  day_first?: string[];
  batch: { last: boolean; before?: ImportTotals };
  /** The service keeps a copy of the account from before. */
  is_first?: boolean;
  /** All requests of one import have the same, by which it can be taken back. */
  batch_id?: string;
  /** A request that is repeated under the same id is done once. */
  request_id?: string;
}

/** What can still be taken back, the last first. */
export interface BatchesReply {
  batches: Batch[];
}

export interface Batch {
  id: string;
  name: string;
  created_at: string;
}

export interface UndoneReply {
  /** It has to be asked for again. */
  more: boolean;
  /** How many records stay as they are, by the later import that found them, too. */
  kept: KeptRecords[];
}

export interface KeptRecords {
  /** Of the later import. */
  name: string;
  count: number;
}

interface ImportTotals {
  handled: number;
  skipped: number;
  failed: number;
}

export interface ImportContactsReply {
  created: number;
  updated: number;
  skipped: number;
  failed: number;
  named_by_phone: number;
  bad_emails: number;
  /** Keys of custom fields that no longer exist. */
  custom_field_warnings: string[];
  partial_failure?: string;
}

/** A row of a company file: what the page read from it, empty cells left out. */
export interface ImportCompanyRow extends Cells<typeof COMPANY_FIELDS> {
  street?: string;
  address_city?: string;
  province?: string;
  postal_code?: string;
  address_country?: string;
  tags?: string[];
  /** By field key. */
  custom_fields?: Record<string, string>;
}

export interface ImportDealRow extends Cells<typeof DEAL_FIELDS> {
  /** An amount as people write it, such as "$1,200". */
  value?: string;
  value_cents?: string;
  stage?: string;
  contact_email?: string;
  /** The contact's name, which tells apart who has one address. */
  contact?: string;
  company?: string;
  tags?: string[];
  custom_fields?: Record<string, string>;
}

type Cells<T extends FileTable> = Partial<Record<FileKey<T>, string>>;

export interface PreviewEntityReply {
  create: number;
  /** Left out where nothing can be updated. */
  update?: number;
  /** Rows without a name. */
  skip: number;
  repeats_in_file?: number;
  /** How many companies get an address. */
  addresses?: number;
  new_companies?: number;
  contacts_not_found?: number;
  bad_values?: number;
  bad_dates?: number;
  unknown_stages?: string[];
  /** Some of the records, in few words. */
  sample: Record<string, string>[];
  /** What of the rows can't be stored, as sentences. */
  left_out: string[];
}

export interface ImportEntityReply {
  created: number;
  updated: number;
  skipped: number;
  left_out: string[];
}
