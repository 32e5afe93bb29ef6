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
import { forward, group, request } from "../operation.ts";

export type { Deal };

export interface DealListOptions {
  companyId?: string;
  contactId?: string;
  /** A part of the title, in upper or lower case. */
  title?: string;
  limit?: number;
  /** The limit for each stage. */
  perStage?: number;
  customFields?: boolean;
}

export const deals = {
  ...group("deals", {
    list: request<(options?: DealListOptions) => Deal[]>(),
    figures: request<(wonSince: string) => StageFigures[]>(),
    get: request<(id: string) => Deal | null>(),
    create: forward<(fields: DealFields) => Deal>("POST /deals", "deal"),
    /** `before` works as in `contacts.update`. */
    update: request<(id: string, patch: DealFields, before: DealFields) => Deal | null>(),
    delete: forward<(id: string) => void>("DELETE /deals/:id"),
    /** `from` is the stage on the screen. Refused if somebody else has moved the deal since. */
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
    list: forward<() => ContactStatusesReply>("GET /contact-statuses"),
    create:
      request<
        (fields: { name: string; color?: string; is_default?: boolean }) => ContactStatusRecord
      >(),
    update: forward<
      (
        id: string,
        patch: Change<{ name?: string; color?: string; is_default?: boolean }>,
      ) => ContactStatusRecord
    >("PATCH /contact-statuses/:id", "status"),
    reorder: forward<(ids: string[]) => unknown>("POST /contact-statuses/reorder {ids}"),
    /** Moves the contacts to the status `moveTo`, or to none if it is "none". */
    remove: request<(id: string, moveTo?: string) => { moved: number }>(),
    applyTemplate: forward<(role: string) => AppliedTradeReply>(
      "POST /contact-statuses/apply-template {role}",
    ),
  }),
  missedCallText: group("missedCallText", {
    get: forward<() => MissedCallText>("GET /missed-call-text"),
    update:
      forward<(patch: Change<{ enabled?: boolean; message?: string | null }>) => MissedCallText>(
        "PUT /missed-call-text",
      ),
  }),
  pipelines: group("pipelines", {
    list: forward<() => PipelineRecord[]>("GET /pipelines", "pipelines"),
    create: forward<(fields: { name: string; template?: string }) => PipelineRecord>(
      "POST /pipelines",
      "pipeline",
    ),
    update: forward<(id: string, patch: Change<{ name: string }>) => PipelineRecord>(
      "PATCH /pipelines/:id",
      "pipeline",
    ),
    delete: forward<(id: string) => void>("DELETE /pipelines/:id"),
  }),
  stages: group("deal-stages", {
    list: request<() => DealStageRecord[]>(),
    usage: request<() => { id: string; deal_count: number }[]>(),
    create: request<(fields: Partial<DealStageRecord>) => DealStageRecord>(),
    update:
      request<(id: string, patch: Change<Partial<DealStageRecord>>) => DealStageRecord | null>(),
    /** Without `reassignTo`, a stage with deals is refused with `DEAL_STAGE_IN_USE` and their count. */
    delete: forward<(id: string, reassignTo?: string) => void>(
      "DELETE /deal-stages/:id?reassign_to",
    ),
    reorder: forward<(ids: string[]) => void>("POST /deal-stages/reorder {ids}"),
  }),
};
