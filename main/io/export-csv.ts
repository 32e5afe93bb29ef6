/** Exports contacts, companies, deals and tasks as CSV files: all of a kind, or only selected ones. */

import { collectPieces } from "../../bridge/json-text.ts";
import type { UserReply } from "../../domain/api/identity.ts";
import { COMPANY_FIELDS } from "../../domain/fields/companies.ts";
import { CONTACT_FIELDS } from "../../domain/fields/contacts.ts";
import { DEAL_FIELDS } from "../../domain/fields/deals.ts";
import { fileKeys } from "../../domain/fields/table.ts";
import { fieldValuesText, optedOutText } from "../../domain/rows/sql.ts";
import type { Shell } from "../../shell/shell.ts";
import { cloudDb } from "../account/cloud-db.ts";
import { workerApi } from "../account/worker-api.ts";
import type { ExportedField } from "./csv-rows.ts";
import { runInThread } from "./thread.ts";

type Kind = "contacts" | "companies" | "deals" | "tasks";
type Owner = "contact" | "company" | "deal";

interface Export {
  /** The SQL expression of each column, by its name in the file. */
  columns: Record<string, string>;
  joins?: string;
  orderBy: string;
  tags?: Owner;
  fields?: Owner;
}

const ownColumns = (...names: string[]) =>
  Object.fromEntries(names.map((name) => [name, `r.${name}`]));

/** The primary address, or the oldest. */
const addressJoin = (owner: Owner) => `LEFT JOIN ${owner}_addresses a ON a.id = (
  SELECT id FROM ${owner}_addresses WHERE ${owner}_id = r.id AND deleted_at IS NULL
  ORDER BY is_primary DESC, created_at LIMIT 1)`;

const EXPORTS: Record<Kind, Export> = {
  contacts: {
    columns: {
      ...ownColumns("id", ...fileKeys(CONTACT_FIELDS), "created_at"),
      // Prefers the city of the exported address, so that both match.
      city: "coalesce(nullif(a.city, ''), r.city)",
      company: "co.name",
      street: "a.street",
      province: "a.province",
      postal_code: "a.postal_code",
      country: "a.country",
      opted_out: optedOutText("r"),
      status: "s.name",
    },
    joins: `LEFT JOIN companies co ON co.id = r.company_id AND co.deleted_at IS NULL
      LEFT JOIN contact_statuses s ON s.id = r.status_id AND s.deleted_at IS NULL
      ${addressJoin("contact")}`,
    orderBy: "r.searchable_text",
    tags: "contact",
    fields: "contact",
  },
  companies: {
    columns: {
      ...ownColumns("id", ...fileKeys(COMPANY_FIELDS), "created_at"),
      street: "a.street",
      address_city: "a.city",
      province: "a.province",
      postal_code: "a.postal_code",
      address_country: "a.country",
    },
    joins: addressJoin("company"),
    orderBy: "r.searchable_text",
    fields: "company",
  },
  deals: {
    columns: {
      ...ownColumns("id", ...fileKeys(DEAL_FIELDS), "created_at"),
      stage: "s.name",
      // By these two columns, an import finds the contact again.
      contact: "trim(concat_ws(' ', c.first_name, c.last_name))",
      contact_email: "c.email",
      company: "co.name",
      value: "iif(r.value_cents IS NULL, NULL, printf('%.2f', r.value_cents / 100.0))",
    },
    joins: `LEFT JOIN deal_stages s ON s.id = r.stage_id
      LEFT JOIN contacts c ON c.id = r.contact_id AND c.deleted_at IS NULL
      LEFT JOIN companies co ON co.id = r.company_id AND co.deleted_at IS NULL`,
    orderBy: "r.created_at DESC",
    tags: "deal",
    fields: "deal",
  },
  tasks: {
    columns: {
      ...ownColumns("id", "title"),
      notes: "r.description",
      ...ownColumns("due_at"),
      is_done: "r.completed_at IS NOT NULL",
      is_priority: "r.priority",
      ...ownColumns("recurrence", "created_at", "completed_at"),
    },
    orderBy: "r.created_at DESC",
  },
};

/** Returns null if the user cancelled, and an empty text if there is nothing to export. */
export async function exportEntityCsv(
  shell: Shell,
  kind: string,
  ids: string[] = [],
): Promise<string | null> {
  if (!Object.hasOwn(EXPORTS, kind)) throw new Error(`Unknown entity: ${kind}`);
  const spec = EXPORTS[kind as Kind];
  const customFields = spec.fields ? await exportedFields(spec.fields) : [];
  const rows = await readRows(kind, spec, ids);
  const names = [...Object.keys(spec.columns), ...(spec.tags ? ["tags"] : [])];
  const { user } = await workerApi<UserReply>("/me");
  const file = await runInThread("csvOfRows", rows, names, customFields, user.timezone ?? "UTC");
  if (!file) return "";
  const subject = ids.length > 0 ? `${kind}_selection` : kind;
  return shell.saveAs(`halvery_${subject}_${today()}.csv`, file, `Export ${kind}`);
}

/** Returns the present day in UTC, for file names. */
export function today(): string {
  return new Date().toISOString().slice(0, 10);
}

export const exportedFields = (owner: Owner): Promise<ExportedField[]> =>
  cloudDb.select<ExportedField>("custom_fields", {
    columns: "field_key, type",
    where: { entity_type: owner },
    orderBy: "position, name COLLATE NOCASE",
  });

/** Each row is a JSON list. Its last value has the custom fields by key. */
async function readRows(table: string, spec: Export, ids: string[]): Promise<Uint8Array[]> {
  const { columns, joins = "", orderBy, tags, fields } = spec;
  const cells = [
    ...Object.values(columns),
    ...(tags ? [tagNames(tags)] : []),
    fields ? `json(${fieldValuesText(fields, "r.id")})` : "json('{}')",
  ];
  const idFilter = ids.length > 0 ? "AND r.id IN (SELECT value FROM json_each(?))" : "";
  const text = cloudDb.rawJson(
    `SELECT json_array(${cells.join(", ")}) FROM ${table} r ${joins}
     WHERE r.user_id = ? AND r.deleted_at IS NULL ${idFilter} ORDER BY ${orderBy}`,
    [await cloudDb.getUserId(), ...(idFilter ? [JSON.stringify(ids)] : [])],
  );
  return collectPieces(text);
}

/** `splitTagCell` reads this form. */
function tagNames(owner: Owner): string {
  const quoted = `'"' || replace(t.name, '"', '""') || '"'`;
  const name = `iif(t.name GLOB '*[,;|"]*' OR instr(t.name, ':::'), ${quoted}, t.name)`;
  return `(SELECT group_concat(${name}, '; ' ORDER BY t.name COLLATE NOCASE)
    FROM ${owner}_tags l JOIN tags t ON t.id = l.tag_id AND t.deleted_at IS NULL
    WHERE l.${owner}_id = r.id AND l.deleted_at IS NULL)`;
}
