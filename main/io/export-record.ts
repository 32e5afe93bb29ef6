/** Exports one record as a JSON file, together with its notes, tasks and so on. */
import type { Shell } from "../../shell/shell.ts";
import { cloudDb, type SelectOptions } from "../account/cloud-db.ts";
import { today } from "./export-csv.ts";

type Row = Record<string, unknown>;

export async function exportRecordJson(
  shell: Shell,
  kind: string,
  id: string,
): Promise<string | null> {
  if (!Object.hasOwn(DOCUMENTS, kind)) throw new Error(`Unknown entity: ${kind}`);
  const { names, document } = await DOCUMENTS[kind as keyof typeof DOCUMENTS](id);
  const stem = [kind, ...names.map((name) => String(name ?? "").toLowerCase())]
    .join("-")
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/-$/, "");
  return shell.saveAs(
    `${stem}-${today()}.json`,
    JSON.stringify(document, null, 2),
    `Export ${kind}`,
  );
}

const DOCUMENTS = {
  async contact(id: string) {
    const contact = await readRecord("contacts", id, "Contact not found");
    const related = { where: { contact_id: id }, orderBy: "created_at DESC" };
    const [tags, notes, tasks, sms_messages, activity] = await Promise.all([
      cloudDb.select("contact_tags", {
        alias: "l",
        columns: "t.name, t.color",
        joins: "JOIN tags t ON t.id = l.tag_id AND t.deleted_at IS NULL",
        where: { contact_id: id },
        orderBy: "t.name COLLATE NOCASE",
      }),
      cloudDb.select("notes", related),
      cloudDb.select("tasks", related),
      cloudDb.select("sms_messages", { ...related, orderBy: "sent_at DESC" }),
      activityOf("contact", id),
    ]);
    return {
      names: [contact.first_name, contact.last_name],
      document: { contact, tags, notes, tasks, sms_messages, activity },
    };
  },
  async company(id: string) {
    const company = await readRecord("companies", id, "Company not found");
    const related = { where: { company_id: id } };
    const [contacts, deals] = await Promise.all([
      cloudDb.select("contacts", related),
      cloudDb.select("deals", related),
    ]);
    return { names: [company.name], document: { company, contacts, deals } };
  },
  async deal(id: string) {
    const deal = await readRecord("deals", id, "Deal not found");
    const [notes, activity] = await Promise.all([
      cloudDb.select("notes", { where: { deal_id: id }, orderBy: "created_at DESC" }),
      activityOf("deal", id),
    ]);
    return { names: [deal.title], document: { deal, notes, activity } };
  },
};

async function readRecord(table: string, id: string, missing: string): Promise<Row> {
  const [row] = await cloudDb.select(table, { where: { id } });
  if (!row) throw new Error(missing);
  return row;
}

function activityOf(entity_type: string, entity_id: string): Promise<Row[]> {
  const options: SelectOptions = {
    where: { entity_type, entity_id },
    orderBy: "occurred_at DESC",
  };
  return cloudDb.select("activity", options);
}
