/** What the desktop and the account service tell each other about deals, stages, pipelines and contact statuses. */
import type { RecordField, RecordTag } from "./tags.ts";

export interface DealFields {
  title?: string;
  value_cents?: number;
  stage_id?: string | null;
  /** Its place in the stage, from 0; left out, it goes last. */
  position?: number;
  contact_id?: string | null;
  company_id?: string | null;
  /** YYYY-MM-DD, or a time. */
  close_date?: string | null;
  notes?: string | null;
  lost_reason?: string | null;
  custom_fields?: Record<string, string | null>;
}

export interface DealRecord {
  id: string;
  user_id: string;
  title: string;
  value_cents: number;
  stage_id: string;
  position: number;
  contact_id: string | null;
  company_id: string | null;
  close_date: string | null;
  notes: string | null;
  lost_reason: string | null;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
}

export interface DealReply {
  deal: DealRecord;
}

/** One deal with the names of what it is linked to. */
export interface DealDetailReply {
  deal: DealRecord & {
    stage_name: string | null;
    contact_name: string | null;
    company_name: string | null;
    tags: RecordTag[];
    custom_fields: RecordField[];
  };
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
  /** The default one first. */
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
  /** Contacts without a status. */
  none_count: number;
}

export interface ContactStatusReply {
  status: ContactStatusRecord;
}

export interface AppliedTradeReply {
  added: { statuses: string[]; pipelines: string[] };
  label: string;
}
