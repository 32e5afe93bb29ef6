/** Tools with which assistants look things up. */
import { z } from "zod";
import { foldText } from "../../../domain/text.ts";
import { listInvoices } from "../../billing/list.ts";
import { listQuotes } from "../../billing/quotes/list.ts";
import { baseListQuery } from "../../billing/request-schemas.ts";
import { listCampaigns } from "../../campaigns/campaign-list.ts";
import { loadCompany } from "../../companies/companies.ts";
import { loadContact } from "../../contacts/contacts.ts";
import { accountDay, accountZone } from "../../core/settings/zone.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { loadDeal } from "../../deals/deals.ts";
import { pipelines, stagesOf } from "../../deals/stages.ts";
import { listThreads } from "../../email/thread-list.ts";
import { customFields } from "../../tags/custom-fields.ts";
import { listTasks, taskQuery } from "../../tasks/list.ts";
import { listWorkflows } from "../../workflows/workflows.ts";
import { listLinks } from "../incoming/links.ts";
import { readingTool, type Tool } from "./tool.ts";

const id = z.string().max(100);
const MAX_ROWS = 50;
const limit = z.number().int().min(1).max(MAX_ROWS).default(20);
const search = z.string().max(200).optional();

interface SearchSource {
  table: string;
  /** The SQL text in which words are searched. */
  texts: string;
  /** The SQL text with the digits of phone numbers. */
  numbers?: string;
  load: (db: Db, id: string) => object;
}

function find(
  db: Db,
  { table, texts, numbers, load: shown }: SearchSource,
  query: Query,
): object[] {
  const { search: typed, limit, ...links } = query;
  const words = foldText(typed).split(/\s+/).filter(Boolean).slice(0, 10);
  const conditions = words.map((word) => {
    const digits = word.replace(/\D/g, "");
    const isNumber = numbers && digits.length > 2 && !/\p{L}/u.test(word);
    return isNumber
      ? { sql: `(instr(${texts}, ?) > 0 OR instr(${numbers}, ?) > 0)`, args: [word, digits] }
      : { sql: `instr(${texts}, ?) > 0`, args: [word] };
  });
  for (const [column, id] of Object.entries(links)) {
    if (id) conditions.push({ sql: `${column} = ?`, args: [String(id)] });
  }
  const found = db.all<{ id: string }>(
    `SELECT id FROM ${table} WHERE deleted_at IS NULL ${conditions.map(({ sql }) => `AND ${sql}`).join(" ")}
     ORDER BY updated_at DESC LIMIT ?`,
    ...conditions.flatMap(({ args }) => args),
    BigInt(limit),
  );
  return found.map(({ id }) => shown(db, id));
}

interface Query {
  search?: string;
  limit: number;
  company_id?: string;
  contact_id?: string;
  stage_id?: string;
}

const CONTACTS: SearchSource = {
  table: "contacts",
  texts: "searchable_text || ' ' || searchable_details",
  numbers: "concat_ws(' ', phone_digits, phone_secondary_digits)",
  load: loadContact,
};
const COMPANIES: SearchSource = {
  table: "companies",
  texts: "searchable_text || ' ' || searchable_details",
  load: loadCompany,
};
const DEALS: SearchSource = { table: "deals", texts: "folded(title)", load: loadDeal };

const notes = (db: Db, column: "contact_id" | "company_id" | "deal_id", id: string) =>
  db.all(
    `SELECT id, body, created_at FROM notes WHERE ${column} = ? AND deleted_at IS NULL
     ORDER BY created_at DESC LIMIT ${MAX_ROWS}`,
    id,
  );

export const READING_TOOLS: Record<string, Tool> = {
  get_account: readingTool(
    "What to know before anything else: today's date and the time zone of the user's days, the statuses that contacts have, and the account's own fields with their keys.",
    z.object({}),
    (account) => ({
      today: accountDay(account),
      timezone: accountZone(account),
      contact_statuses: account.all(
        "SELECT id, name FROM contact_statuses WHERE deleted_at IS NULL ORDER BY position",
      ),
      custom_fields: customFields(account).map(
        ({ entity_type, field_key, name, type, options }) => ({
          entity_type,
          field_key,
          name,
          type,
          options,
        }),
      ),
    }),
  ),
  find_contacts: readingTool(
    "Finds contacts by words of their name, email address, phone number, position or address.",
    z.object({ search, company_id: id.optional(), limit }),
    (account, query) => ({ contacts: find(account, CONTACTS, query) }),
  ),
  get_contact: readingTool(
    "A contact with its newest notes.",
    z.object({ id }),
    (account, { id }) => ({
      contact: loadContact(account, id),
      notes: notes(account, "contact_id", id),
    }),
  ),
  find_companies: readingTool(
    "Finds companies by words of their name, website or address.",
    z.object({ search, limit }),
    (account, query) => ({ companies: find(account, COMPANIES, query) }),
  ),
  get_company: readingTool(
    "A company with its newest notes.",
    z.object({ id }),
    (account, { id }) => ({
      company: loadCompany(account, id),
      notes: notes(account, "company_id", id),
    }),
  ),
  find_deals: readingTool(
    "Finds deals by words of their title, by contact, company or stage.",
    z.object({
      search,
      contact_id: id.optional(),
      company_id: id.optional(),
      stage_id: id.optional(),
      limit,
    }),
    (account, query) => ({ deals: find(account, DEALS, query) }),
  ),
  get_deal: readingTool("A deal with its newest notes.", z.object({ id }), (account, { id }) => ({
    deal: loadDeal(account, id),
    notes: notes(account, "deal_id", id),
  })),
  list_deal_stages: readingTool("The stages of all pipelines.", z.object({}), (account) => ({
    pipelines: pipelines(account).map((pipeline) => ({
      ...pipeline,
      stages: stagesOf(account, pipeline.id),
    })),
  })),
  find_tasks: readingTool(
    "Finds tasks, events and meetings by words, by when they are due, or by whom they are about.",
    taskQuery.omit({ expand: true }).extend({ limit }),
    async (account, query) => ({ tasks: await listTasks(account, query) }),
  ),
  find_invoices: readingTool(
    "Finds invoices by number or customer, with what is owed; outstanding finds the unpaid ones.",
    baseListQuery.extend({
      status: z.enum(["draft", "issued", "partially_paid", "paid", "void"]).optional(),
      outstanding: z.boolean().optional(),
      limit,
    }),
    // Leaves out the sums, because these also count invoices that don't match the search.
    (account, query) => {
      const { invoices, total } = listInvoices(account, query);
      return { invoices, total };
    },
  ),
  find_quotes: readingTool(
    "Finds quotes by number or customer.",
    baseListQuery.extend({ limit }),
    (account, query) => {
      const { quotes, total } = listQuotes(account, query);
      return { quotes, total };
    },
  ),
  find_emails: readingTool(
    "The conversations of the mailbox that hold the words given, the newest first.",
    z.object({ search, limit }),
    listThreads,
  ),
  list_tags: readingTool("The names of all tags.", z.object({}), (account) => ({
    tags: account.all("SELECT id, name FROM tags WHERE deleted_at IS NULL ORDER BY name"),
  })),
  list_campaigns: readingTool(
    "Campaigns and newsletters, the last changed first.",
    z.object({ q: search, limit }),
    listCampaigns,
  ),
  list_workflows: readingTool("The account's workflows.", z.object({}), (account) => ({
    workflows: listWorkflows(account, account.now()),
  })),
  list_inbound_webhooks: readingTool("The links that others post to.", z.object({}), (account) => ({
    webhooks: listLinks(account),
  })),
};
