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
import type { MissedCallText } from "../../domain/api/phone/calls.ts";
import type { Change } from "../../domain/changes.ts";
import type { StageFigures } from "../../domain/deal-figures.ts";
import { group, passed, request } from "../operation.ts";

export type { Deal };

export interface DealListOptions {
  companyId?: string;
  contactId?: string;
  /** What the title has to hold, whatever the case. */
  title?: string;
  limit?: number;
  /** Only so many of each stage, from the top of the board. */
  perStage?: number;
  /** False leaves the field values out. */
  customFields?: boolean;
}

export const deals = {
  ...group("deals", {
    list: request<(options?: DealListOptions) => Deal[]>(),
    figures: request<(wonSince: string) => StageFigures[]>(),
    get: request<(id: string) => Deal | null>(),
    create: passed<(fields: DealFields) => Deal>("POST /deals", "deal"),
    /** `before` as with contacts. */
    update: request<(id: string, patch: DealFields, before: DealFields) => Deal | null>(),
    delete: passed<(id: string) => void>("DELETE /deals/:id"),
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
    list: passed<() => ContactStatusesReply>("GET /contact-statuses"),
    create:
      request<
        (fields: { name: string; color?: string; is_default?: boolean }) => ContactStatusRecord
      >(),
    update: passed<
      (
        id: string,
        patch: Change<{ name?: string; color?: string; is_default?: boolean }>,
      ) => ContactStatusRecord
    >("PATCH /contact-statuses/:id", "status"),
    reorder: passed<(ids: string[]) => unknown>("POST /contact-statuses/reorder {ids}"),
    /** The contacts go to the status named, or to none with "none". */
    remove: request<(id: string, moveTo?: string) => { moved: number }>(),
    applyTemplate: passed<(role: string) => AppliedTradeReply>(
      "POST /contact-statuses/apply-template {role}",
    ),
  }),
  missedCallText: group("missedCallText", {
    get: passed<() => MissedCallText>("GET /missed-call-text"),
    update:
      passed<(patch: Change<{ enabled?: boolean; message?: string | null }>) => MissedCallText>(
        "PUT /missed-call-text",
      ),
  }),
  pipelines: group("pipelines", {
    list: passed<() => PipelineRecord[]>("GET /pipelines", "pipelines"),
    create: passed<(fields: { name: string; template?: string }) => PipelineRecord>(
      "POST /pipelines",
      "pipeline",
    ),
    update: passed<(id: string, patch: Change<{ name: string }>) => PipelineRecord>(
      "PATCH /pipelines/:id",
      "pipeline",
    ),
    delete: passed<(id: string) => void>("DELETE /pipelines/:id"),
  }),
  stages: group("deal-stages", {
    list: request<() => DealStageRecord[]>(),
    usage: request<() => { id: string; deal_count: number }[]>(),
    create: request<(fields: Partial<DealStageRecord>) => DealStageRecord>(),
    update:
      request<(id: string, patch: Change<Partial<DealStageRecord>>) => DealStageRecord | null>(),
    /** Refused with `DEAL_STAGE_IN_USE` and a count while deals stand in it and no other stage is named. */
    delete: passed<(id: string, reassignTo?: string) => void>(
      "DELETE /deal-stages/:id?reassign_to",
    ),
    reorder: passed<(ids: string[]) => void>("POST /deal-stages/reorder {ids}"),
  }),
};
