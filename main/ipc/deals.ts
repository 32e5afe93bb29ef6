import { randomUUID } from "node:crypto";
import { type Deal, type DealListOptions, deals } from "../../bridge/contract/deals.ts";
import type { JsonText } from "../../bridge/json-text.ts";
import type {
  ContactStatusReply,
  DealReply,
  DealStageRecord,
  DealStageReply,
} from "../../domain/api/deals.ts";
import { HOT_TAGS, type StageFigures } from "../../domain/deal-figures.ts";
import { DEAL_ROWS } from "../../domain/rows/deals.ts";
import { foldText } from "../../domain/text.ts";
import { cloudDb } from "../account/cloud-db.ts";
import type { SqlValue } from "../account/cloud-query.ts";
import { workerApi } from "../account/worker-api.ts";
import { definedFields } from "./defined-fields.ts";
import { type Endpoint, serve } from "./endpoint.ts";
import { listRows, readRow } from "./records/read.ts";

const { custom_field_values: _values, ...WITHOUT_CUSTOM_FIELDS } = DEAL_ROWS.fields;

const IN_TOP_OF_STAGE = `d.rowid IN (SELECT f.rowid FROM deal_stages s CROSS JOIN deals f ON f.rowid IN (
  SELECT t.rowid FROM deals t WHERE t.stage_id = s.id AND t.deleted_at IS NULL
  ORDER BY t.position, t.created_at DESC LIMIT ?))`;

async function figures(wonSince: string): Promise<StageFigures[]> {
  const { is_won, is_lost, closed_at } = DEAL_ROWS.fields;
  return cloudDb.raw(
    `SELECT stage_id, is_won, is_lost, count(*) AS count, sum(is_hot) AS hot,
       sum(value_cents) AS value_cents, sum(iif(is_won AND closed_at >= ?, value_cents, 0)) AS won_cents,
       count(days) AS ended, coalesce(sum(days), 0) AS days
     FROM (SELECT d.stage_id, d.value_cents, ${is_won} AS is_won, ${is_lost} AS is_lost,
         ${closed_at} AS closed_at,
         CASE WHEN ${closed_at} >= d.created_at
           THEN julianday(${closed_at}) - julianday(d.created_at) END AS days,
         d.id IN (SELECT l.deal_id FROM tags t CROSS JOIN deal_tags l ON l.tag_id = t.id
           WHERE t.name IN (SELECT value FROM json_each(?)) AND t.deleted_at IS NULL
             AND l.deleted_at IS NULL) AS is_hot
       FROM deals d LEFT JOIN deal_stages s ON s.id = d.stage_id AND s.deleted_at IS NULL
       WHERE +d.user_id = ? AND d.deleted_at IS NULL)
     GROUP BY stage_id`,
    [wonSince, JSON.stringify(HOT_TAGS), await cloudDb.getUserId()],
  );
}

function listDeals(options: DealListOptions = {}): Promise<JsonText<Deal[]>> {
  const { companyId, contactId, title, perStage, limit = -1, customFields = true } = options;
  const conditions: [sql: string, value: SqlValue | undefined][] = [
    ["d.company_id = ?", companyId],
    ["d.contact_id = ?", contactId],
    ["instr(folded(d.title), ?) > 0", foldText(title?.trim()) || undefined],
    [IN_TOP_OF_STAGE, perStage],
  ];
  const active = conditions.filter(([, value]) => value !== undefined);
  return listRows<Deal>(
    customFields ? DEAL_ROWS : { ...DEAL_ROWS, fields: WITHOUT_CUSTOM_FIELDS },
    `${["1", ...active.map(([sql]) => sql)].join(" AND ")} ORDER BY d.position, d.created_at DESC`,
    { args: active.map(([, value]) => value ?? null), limit },
  );
}

async function patchDeal(id: string, body: object): Promise<Deal> {
  const path = `/deals/${encodeURIComponent(id)}`;
  return (await workerApi<DealReply>(path, { method: "PATCH", body })).deal;
}

export function registerDealsHandlers(endpoint: Endpoint): void {
  serve(endpoint, deals, {
    list: listDeals,
    figures,
    get: (id) => readRow<Deal>(DEAL_ROWS, id),
    update(id, patch, before) {
      const fields = definedFields(patch);
      const isEmpty = Object.keys(fields).length === 0;
      return isEmpty ? readRow<Deal>(DEAL_ROWS, id) : patchDeal(id, { ...fields, before });
    },
    moveToStage: (id, stageId, position, lostReason, from) =>
      patchDeal(id, {
        stage_id: stageId,
        position,
        ...(lostReason ? { lost_reason: lostReason } : {}),
        ...(from && { before: { stage_id: from } }),
      }),
    async reorderInStage(stageId, ids) {
      // The plus signs prevent SQLite from reading the whole stage for each deal.
      await cloudDb.raw(
        `UPDATE deals SET position = place.key, updated_at = ? FROM json_each(?) AS place
         WHERE deals.id = place.value AND +user_id = ? AND +stage_id = ?
           AND position IS NOT place.key`,
        [new Date().toISOString(), JSON.stringify(ids), await cloudDb.getUserId(), stageId],
      );
    },
  });
  registerStages(endpoint);
  registerContactStatuses(endpoint);
}

const STAGE_FIELDS = ["name", "color", "is_won", "is_lost", "probability", "rot_days"] as const;

function registerStages(endpoint: Endpoint): void {
  serve(endpoint, deals.stages, {
    list: () => cloudDb.select<DealStageRecord>("deal_stages", { orderBy: "position" }),
    usage: async () =>
      cloudDb.raw(
        `SELECT s.id, count(d.id) AS deal_count FROM deal_stages s
         LEFT JOIN deals d ON d.stage_id = s.id AND d.deleted_at IS NULL
         WHERE s.user_id = ? AND s.deleted_at IS NULL GROUP BY s.id`,
        [await cloudDb.getUserId()],
      ),
    async create(fields) {
      const body = {
        name: "New stage",
        ...definedFields(fields, [...STAGE_FIELDS, "pipeline_id"]),
      };
      return (await workerApi<DealStageReply>("/deal-stages", { method: "POST", body })).stage;
    },
    async update(id, patch) {
      const body = definedFields(patch, [...STAGE_FIELDS, "position", "archived"]);
      if (Object.keys(body).length === 0) {
        const [stage] = await cloudDb.select<DealStageRecord>("deal_stages", { where: { id } });
        return stage ?? null;
      }
      const path = `/deal-stages/${encodeURIComponent(id)}`;
      const options = { method: "PATCH", body: { ...body, before: patch.before } } as const;
      return (await workerApi<DealStageReply>(path, options)).stage;
    },
  });
}

function registerContactStatuses(endpoint: Endpoint): void {
  const path = "/contact-statuses";
  serve(endpoint, deals.contactStatuses, {
    async create(fields) {
      const body = definedFields(fields, ["name", "color", "is_default"]);
      // If the user hasn't chosen a colour, the service uses the default one.
      if (body.color === "") delete body.color;
      return (await workerApi<ContactStatusReply>(path, { method: "POST", body })).status;
    },
    remove: (id, moveTo) =>
      workerApi(`${path}/${encodeURIComponent(id)}`, {
        method: "DELETE",
        // By its id, a repeated request still returns how many contacts were moved.
        query: { move_to: moveTo, request_id: randomUUID() },
      }),
  });
}
