/** Deals with their stages and pipelines, and the statuses of contacts. */
import type {
  AppliedTradeReply,
  ContactStatusesReply,
  ContactStatusRecord,
  Deal,
  DealFields,
  DealStageRecord,
  PipelineRecord,
} from "../../domain/api/deals.ts";
import { group, later, request } from "../operation.ts";

export type { Deal };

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
    list: request<(options?: DealListOptions) => Deal[]>(),
    get: request<(id: string) => Deal | null>(),
    create: request<(fields: DealFields) => Deal>(),
    /** `before` as with contacts. */
    update: request<(id: string, patch: DealFields, before?: DealFields) => Deal | null>(),
    delete: request<(id: string) => void>(),
    /** `from` is the stage in which the user saw the deal: moved by somebody else meanwhile, it is refused. */
    moveToStage:
      request<
        (
          id: string,
          stageId: string,
          position: number,
          lostReason?: string,
          from?: string,
        ) => Deal | null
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
