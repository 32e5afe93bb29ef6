import type { DEAL_FIELDS } from "../fields/deals.ts";
import type { Values } from "../fields/table.ts";
import type { StoredRecord } from "./records.ts";
import type { RecordField, RecordTag } from "./tags.ts";

/** Null clears a field. */
export interface DealFields extends Partial<Values<typeof DEAL_FIELDS>> {
  /** Values by field key. Null clears a value. */
  custom_fields?: Record<string, string | null>;
}

export interface DealRecord extends StoredRecord, Values<typeof DEAL_FIELDS> {
  stage_id: string;
  /** When the deal was won or lost. Null while it is open, in the rows that screens get. */
  closed_at: string | null;
  deleted_at: string | null;
}

/** A deal as lists and pages show it. */
export interface Deal extends Omit<DealRecord, "user_id" | "deleted_at"> {
  stage_name: string | null;
  stage_color: string | null;
  is_won: 0 | 1;
  is_lost: 0 | 1;
  contact_name: string | null;
  company_name: string | null;
  /** Null unless the deal is in a won stage. */
  won_at: string | null;
  tags: RecordTag[];
  /** JSON text of an object with values by field key. Lists leave it out on request. */
  custom_field_values?: string;
}

export interface DealReply {
  deal: Deal;
}

/** A deal with its custom fields, formatted for display. */
export interface DealDetailReply {
  deal: Deal & { custom_fields: RecordField[] };
}

export interface DealStageRecord {
  id: string;
  user_id: string;
  name: string;
  position: number;
  color: string;
  is_won: 0 | 1;
  is_lost: 0 | 1;
  archived: 0 | 1;
  /** Percent. */
  probability: number | null;
  rot_days: number | null;
  pipeline_id: string;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
}

export interface DealStageReply {
  stage: DealStageRecord;
}

export interface PipelineRecord {
  id: string;
  name: string;
  is_default: boolean;
}

export interface PipelinesReply {
  /** Starts with the default pipeline. */
  pipelines: PipelineRecord[];
}

export interface PipelineReply {
  pipeline: PipelineRecord;
}

export interface ContactStatusRecord {
  id: string;
  name: string;
  color: string;
  position: number;
  is_default: boolean;
  contact_count: number;
}

export interface ContactStatusesReply {
  statuses: ContactStatusRecord[];
  none_count: number;
}

export interface ContactStatusReply {
  status: ContactStatusRecord;
}

export interface AppliedTradeReply {
  added: { statuses: string[]; pipelines: string[] };
  label: string;
}
