/** Deals with their stages and pipelines, and the statuses of contacts. */
import type {
  AppliedTradeReply,
  ContactStatusesReply,
  ContactStatusRecord,
  DealFields,
  DealRecord,
  DealStageRecord,
  PipelineRecord,
} from "../../domain/api/deals.ts";
import { group, later, request } from "../operation.ts";
import type { RecordTag } from "./records.ts";

/** A deal as lists and boards show it. */
export interface Deal extends Omit<DealRecord, "user_id" | "deleted_at"> {
  stage_name: string | null;
  stage_color: string | null;
  is_won: 0 | 1;
  is_lost: 0 | 1;
  contact_name: string | null;
  company_name: string | null;
  /** When it was won; null unless it stands in a won stage. */
  won_at: string | null;
  tags: RecordTag[];
}

/** Values by field key. */
export interface ListedDeal extends Deal {
  custom_field_values?: Record<string, string>;
}

export interface DealDetail extends Deal {
  /** JSON text of an object from field key to value. */
  custom_field_values: string;
}

export interface DealListOptions {
  companyId?: string;
  contactId?: string;
  /** What the title has to hold, whatever the case. */
  title?: string;
  limit?: number;
  /** False leaves the field values out. */
  customFields?: boolean;
}

export const deals = {
  ...group("deals", {
    list: request<(options?: DealListOptions) => ListedDeal[]>(),
    get: request<(id: string) => DealDetail | null>(),
    create: request<(fields: DealFields) => Deal>(),
    update: request<(id: string, patch: DealFields) => Deal | null>(),
    delete: request<(id: string) => void>(),
    moveToStage:
      request<
        (id: string, stageId: string, position: number, lostReason?: string) => Deal | null
      >(),
    reorderInStage: request<(stageId: string, ids: string[]) => void>(),
  }),
  contactStatuses: group("contactStatuses", {
    list: request<() => ContactStatusesReply>(),
    create:
      request<
        (fields: { name: string; color?: string; is_default?: boolean }) => ContactStatusRecord
      >(),
    update:
      request<
        (
          id: string,
          patch: { name?: string; color?: string; is_default?: boolean },
        ) => ContactStatusRecord
      >(),
    reorder: request<(ids: string[]) => unknown>(),
    /** The contacts go to the status named, or to none with "none". */
    remove: request<(id: string, moveTo?: string) => { moved: number }>(),
    applyTemplate: request<(role: string) => AppliedTradeReply>(),
  }),
  missedCallText: group("missedCallText", {
    get: later(),
    update: later(),
  }),
  pipelines: group("pipelines", {
    list: request<() => PipelineRecord[]>(),
    create: request<(fields: { name: string; template?: string }) => PipelineRecord>(),
    update: request<(id: string, patch: { name: string }) => PipelineRecord>(),
    delete: request<(id: string) => void>(),
  }),
  stages: group("deal-stages", {
    list: request<() => DealStageRecord[]>(),
    usage: request<() => { id: string; deal_count: number }[]>(),
    create: request<(fields: Partial<DealStageRecord>) => DealStageRecord>(),
    update: request<(id: string, patch: Partial<DealStageRecord>) => DealStageRecord | null>(),
    /** Refused with `DEAL_STAGE_IN_USE` and a count while deals stand in it and no other stage is named. */
    delete: request<(id: string, reassignTo?: string) => void>(),
    reorder: request<(ids: string[]) => void>(),
  }),
};
