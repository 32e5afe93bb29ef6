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
  /** Contacts whose name would change, because a row with another name has their email address. */
  renamed: Renamed[];
}

export interface Renamed {
  from: string;
  to: string;
}

export interface ImportContactsBody {
  rows: ImportContactRow[];
  /** The name of the import. Its contacts get a tag with this name. */
  custom_name: string;
  extra_tags: string[];
  /** The id or name of a status for contacts whose row has none. */
  status?: string;
  /**
   * Keys of the date fields in which the day comes before the month. The rows of all requests decide that, or the
   * user's country.
   */
  day_first?: string[];
  /** Folded names of companies that get the address in their rows, unless they have one. */
  companies_with_address?: string[];
  batch: { last: boolean; before?: ImportTotals };
  /** Makes the service back up the account first. */
  is_first?: boolean;
  /** Is the same in all requests of an import, so that the user can undo all of it. */
  batch_id?: string;
  /** The service handles a repeated request with the same id only once. */
  request_id?: string;
}

/** Imports and bulk changes that the user can still undo, newest first. */
export interface BatchesReply {
  batches: Batch[];
}

export interface Batch {
  id: string;
  name: string;
  created_at: string;
}

export interface UndoneReply {
  /** True if the request has to be repeated, because there is more to undo. */
  more: boolean;
  /** Records that weren't undone, because a later import found them too. */
  kept: KeptRecords[];
}

export interface KeptRecords {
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
  /** Keys of custom fields that don't exist. */
  custom_field_warnings: string[];
  partial_failure?: string;
}

/** A row of a file with companies. Empty cells are left out. */
export interface ImportCompanyRow extends Cells<typeof COMPANY_FIELDS> {
  street?: string;
  /** Continues the street, unless there is a `city_2`. */
  street_2?: string;
  city_2?: string;
  province_2?: string;
  postal_code_2?: string;
  address_city?: string;
  province?: string;
  postal_code?: string;
  address_country?: string;
  tags?: string[];
  /** Values by field key. */
  custom_fields?: Record<string, string>;
}

export interface ImportDealRow extends Cells<typeof DEAL_FIELDS> {
  /** An amount as people write it, such as "$1,200". */
  value?: string;
  value_cents?: string;
  stage?: string;
  contact_email?: string;
  /** The contact's name. It tells contacts with the same email address apart. */
  contact?: string;
  company?: string;
  tags?: string[];
  custom_fields?: Record<string, string>;
}

type Cells<T extends FileTable> = Partial<Record<FileKey<T>, string>>;

export interface PreviewEntityReply {
  create: number;
  /** Missing if the import can't update records. */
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
  /** A short summary of some of the records. */
  sample: Record<string, string>[];
  /** Sentences that tell the user which values can't be stored. */
  left_out: string[];
}

export interface ImportEntityReply {
  created: number;
  updated: number;
  skipped: number;
  left_out: string[];
}
