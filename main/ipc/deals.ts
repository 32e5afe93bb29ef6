/** Deals, their stages and pipelines, and the statuses of contacts. */
import { randomUUID } from "node:crypto";
import type { Deal, DealDetail, DealListOptions, ListedDeal } from "../../bridge/contract/deals.ts";
import { deals } from "../../bridge/contract/deals.ts";
import type {
  ContactStatusesReply,
  ContactStatusReply,
  DealReply,
  DealStageRecord,
  DealStageReply,
  PipelineReply,
  PipelinesReply,
} from "../../domain/api/deals.ts";
import { cloudDb } from "../account/cloud-db.ts";
import { workerApi } from "../account/worker-api.ts";
import { type Endpoint, serve } from "./endpoint.ts";
import { given } from "./given.ts";
import { columnsOf, fieldValuesText, jsonRow, tagsJson } from "./records/sql.ts";

const ROW = {
  ...columnsOf("d", [
    "id",
    "title",
    "value_cents",
    "stage_id",
    "position",
    "contact_id",
    "company_id",
    "close_date",
    "notes",
    "lost_reason",
    "created_at",
    "updated_at",
  ]),
  stage_name: "s.name",
  stage_color: "s.color",
  is_won: "coalesce(s.is_won, 0)",
  is_lost: "coalesce(s.is_lost, 0)",
  contact_name: "trim(c.first_name || ' ' || coalesce(c.last_name, ''))",
  company_name: "o.name",
  won_at: `CASE WHEN s.is_won = 1 THEN coalesce(
    (SELECT a.occurred_at FROM activity a
     WHERE a.entity_type = 'deal' AND a.entity_id = d.id AND a.action = 'won'
     ORDER BY a.occurred_at DESC LIMIT 1), d.updated_at) END`,
  tags: tagsJson("deal", "d.id"),
};

/** The plus keeps the account's id, which all rows share, from being taken for the way to find them. */
const FROM = `FROM deals d
  LEFT JOIN deal_stages s ON s.id = d.stage_id AND s.deleted_at IS NULL
  LEFT JOIN contacts c ON c.id = d.contact_id AND c.deleted_at IS NULL
  LEFT JOIN companies o ON o.id = d.company_id AND o.deleted_at IS NULL
  WHERE +d.user_id = ? AND d.deleted_at IS NULL`;

async function listDeals(options: DealListOptions = {}) {
  const { companyId, contactId, title, limit = -1, customFields = true } = options;
  const values: Record<string, string> = customFields
    ? { custom_field_values: `json(${fieldValuesText("deal", "d.id")})` }
    : {};
  const filters = Object.entries({ company_id: companyId, contact_id: contactId }).filter(
    (entry): entry is [string, string] => entry[1] !== undefined,
  );
  const conditions = filters.map(([column]) => ` AND d.${column} = ?`);
  if (title) conditions.push(" AND instr(lower(d.title), lower(?)) > 0");
  return cloudDb.rawJson<ListedDeal[]>(
    `SELECT ${jsonRow({ ...ROW, ...values })} ${FROM}${conditions.join("")}
     ORDER BY d.position, d.created_at DESC LIMIT ?`,
    [await cloudDb.getUserId(), ...filters.map(([, id]) => id), ...(title ? [title] : []), limit],
  );
}

async function readDeal<Row = Deal>(id: string, more: Record<string, string> = {}) {
  const [row] = await cloudDb.raw<{ deal: string }>(
    `SELECT ${jsonRow({ ...ROW, ...more })} AS deal ${FROM} AND d.id = ?`,
    [await cloudDb.getUserId(), id],
  );
  return row ? (JSON.parse(row.deal) as Row) : null;
}

async function patchDeal(id: string, patch: object): Promise<Deal | null> {
  await workerApi(`/deals/${encodeURIComponent(id)}`, { method: "PATCH", body: patch });
  return readDeal(id);
}

export function registerDealsHandlers(endpoint: Endpoint): void {
  serve(endpoint, deals, {
    list: listDeals,
    get: (id) => readDeal<DealDetail>(id, { custom_field_values: fieldValuesText("deal", "d.id") }),
    async create(fields) {
      const { deal } = await workerApi<DealReply>("/deals", { method: "POST", body: fields });
      // The deal is stored: a failed read must not tempt anyone to store it twice.
      const row = await readDeal(deal.id).catch(() => null);
      return row ?? (deal as unknown as Deal);
    },
    update: (id, patch) => {
      const changes = given(patch);
      return Object.keys(changes).length > 0 ? patchDeal(id, changes) : readDeal(id);
    },
    async delete(id) {
      await workerApi(`/deals/${encodeURIComponent(id)}`, { method: "DELETE" });
    },
    moveToStage: (id, stageId, position, lostReason) =>
      patchDeal(id, {
        stage_id: stageId,
        position,
        ...(lostReason ? { lost_reason: lostReason } : {}),
      }),
    async reorderInStage(stageId, ids) {
      await cloudDb.raw(
        `UPDATE deals SET position = place.key, updated_at = ? FROM json_each(?) AS place
         WHERE deals.id = place.value AND user_id = ? AND stage_id = ?`,
        [new Date().toISOString(), JSON.stringify(ids), await cloudDb.getUserId(), stageId],
      );
    },
  });
  registerStages(endpoint);
  registerPipelines(endpoint);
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
      const body = { name: "New stage", ...given(fields, [...STAGE_FIELDS, "pipeline_id"]) };
      return (await workerApi<DealStageReply>("/deal-stages", { method: "POST", body })).stage;
    },
    async update(id, patch) {
      const body = given(patch, [...STAGE_FIELDS, "position", "archived"]);
      if (Object.keys(body).length === 0) {
        const [stage] = await cloudDb.select<DealStageRecord>("deal_stages", { where: { id } });
        return stage ?? null;
      }
      const path = `/deal-stages/${encodeURIComponent(id)}`;
      return (await workerApi<DealStageReply>(path, { method: "PATCH", body })).stage;
    },
    // The service counts the deals itself, so that none slips in between a count here and the delete there.
    async delete(id, reassignTo) {
      await workerApi(`/deal-stages/${encodeURIComponent(id)}`, {
        method: "DELETE",
        query: { reassign_to: reassignTo },
      });
    },
    async reorder(ids) {
      await workerApi("/deal-stages/reorder", { method: "POST", body: { ids } });
    },
  });
}

function registerPipelines(endpoint: Endpoint): void {
  serve(endpoint, deals.pipelines, {
    list: async () => (await workerApi<PipelinesReply>("/pipelines")).pipelines,
    async create(fields) {
      const body = given(fields, ["name", "template"]);
      return (await workerApi<PipelineReply>("/pipelines", { method: "POST", body })).pipeline;
    },
    async update(id, { name }) {
      const path = `/pipelines/${encodeURIComponent(id)}`;
      return (await workerApi<PipelineReply>(path, { method: "PATCH", body: { name } })).pipeline;
    },
    async delete(id) {
      await workerApi(`/pipelines/${encodeURIComponent(id)}`, { method: "DELETE" });
    },
  });
}

function registerContactStatuses(endpoint: Endpoint): void {
  const path = "/contact-statuses";
  serve(endpoint, deals.contactStatuses, {
    list: () => workerApi<ContactStatusesReply>(path),
    async create(fields) {
      const body = given(fields, ["name", "color", "is_default"]);
      // Without a choice, it gets the usual colour.
      if (body.color === "") delete body.color;
      return (await workerApi<ContactStatusReply>(path, { method: "POST", body })).status;
    },
    async update(id, patch) {
      const body = given(patch, ["name", "color", "is_default"]);
      const one = `${path}/${encodeURIComponent(id)}`;
      return (await workerApi<ContactStatusReply>(one, { method: "PATCH", body })).status;
    },
    reorder: (ids) => workerApi(`${path}/reorder`, { method: "POST", body: { ids } }),
    remove: (id, moveTo) =>
      workerApi(`${path}/${encodeURIComponent(id)}`, {
        method: "DELETE",
        // So that a repeated request still tells how many contacts moved.
        query: { move_to: moveTo, request_id: randomUUID() },
      }),
    applyTemplate: (role) =>
      workerApi(`${path}/apply-template`, { method: "POST", body: { role } }),
  });
}
