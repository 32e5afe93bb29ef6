/** What the desktop and the account service tell each other about imports, backups and restores. */
import type { ImportContactRow } from "../import/contacts.ts";

/**
 * A long file comes in several requests. People and companies of this one that an earlier one held already, so that
 * they aren't counted twice.
 */
export interface SeenBefore {
  people: string[];
  companies: string[];
}

export interface PreviewContactsBody {
  rows: ImportContactRow[];
  seen?: SeenBefore;
}

export interface PreviewContactsReply {
  create: number;
  update: number;
  skip: number;
  repeats_in_file: number;
  bad_emails: number;
  new_companies: number;
  named_by_phone: number;
}

export interface ImportContactsBody extends PreviewContactsBody {
  /** Names the import; every contact in it is tagged with it. */
  custom_name: string;
  extra_tags: string[];
  /** The id or name of a contact status for everyone whose row names none. */
  status?: string;
  batch: { last: boolean; before?: ImportTotals };
  /** A request that is repeated under the same id is done once. */
  request_id?: string;
}

export interface ImportTotals {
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
