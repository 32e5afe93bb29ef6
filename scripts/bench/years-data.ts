/** Adds records of several years in all areas. SQLite copies them from those of `data.ts`. */
import type { CampaignTotals } from "../../domain/api/campaigns/campaigns.ts";
import { type Account, insert, type Tx } from "../../service/core/store/account.ts";
import { dropIndexes } from "../../service/core/store/indexes.ts";
import type { Value } from "../../service/core/store/sqlite.ts";
import { SIZE } from "./data.ts";

interface Copies {
  table: string;
  count: number;
  /** SQL for the columns that differ. Available are the copy's number `n`, a time `at` and a contact `person`. */
  columns: Record<string, string>;
  /** The first row, if the account has none to copy. */
  example?: Record<string, Value>;
}

const CAMPAIGNS = 200;
const RECIPIENTS = 1_000_000;
const WORKFLOWS = 100;
const FIRST_DAY = Date.UTC(2024, 0, 1) / 1_000;
/** In seconds. The records are spread evenly. */
const THREE_YEARS = 1_000 * 86_400;

/** Spreads consecutive records over contacts that are far apart in the file, as in real accounts. */
const SPREAD = 7_919;

const TOTALS: CampaignTotals = {
  recipients: RECIPIENTS / CAMPAIGNS,
  sent: RECIPIENTS / CAMPAIGNS,
  delivered: 0,
  opened: 0,
  opened_unique: 0,
  clicked: 0,
  clicked_unique: 0,
};

const id = (n: string) => `printf('%08x-0000-7000-8000-000000000000', ${n})`;
const campaign = id(`n / ${RECIPIENTS / CAMPAIGNS}`);

const texted = "(SELECT id FROM contacts WHERE rowid = n % 5000 + 1)";

const COPIES: Copies[] = [
  {
    table: "email_messages",
    count: 100_000,
    columns: {
      received_at: "at",
      contact_id: "person",
      header_id: "'<' || n || '@years.test>'",
      thread_id: "'thread ' || (n / 3)",
      thread_root: "'<' || (n / 3) || '@years.test>'",
    },
  },
  {
    table: "email_places",
    count: 100_000,
    columns: { message_id: id("n"), uid: "1000000 + n" },
  },
  {
    table: "email_html",
    count: 100_000,
    columns: { message_id: id("n") },
  },
  {
    table: "sms_messages",
    count: 100_000,
    columns: {
      contact_id: texted,
      thread_key: `'c:' || ${texted}`,
      status: "iif(direction = 'inbound', 'read', status)",
      sent_at: "at",
    },
  },
  {
    table: "calls",
    count: 20_000,
    columns: {
      contact_id: "person",
      started_at: "at",
      direction: "iif(n % 3, 'outbound', 'inbound')",
      recording_url: "iif(n % 9, NULL, 'voicemail')",
      phone_key: "'416' || (5000000 + n % 50000)",
    },
    example: {
      direction: "outbound",
      status: "completed",
      from_number: "+14165550100",
      to_number: "+14165550101",
      duration_seconds: 95,
    },
  },
  {
    table: "invoices",
    count: 20_000,
    columns: {
      contact_id: "person",
      issue_date: "substr(at, 1, 10)",
      due_date: "substr(at, 1, 10)",
      number: "iif(number IS NULL, NULL, 'Y-' || n)",
    },
  },
  {
    table: "tasks",
    count: 30_000,
    columns: {
      contact_id: "person",
      due_at: "at",
      kind: "iif(n % 3, 'task', 'event')",
      end_at: "iif(n % 3, NULL, at)",
    },
  },
  {
    table: "notes",
    count: 30_000,
    columns: { contact_id: "person" },
    example: { body: "Rang back about the shelves, and wants them before the summer. ".repeat(4) },
  },
  {
    table: "campaigns",
    count: CAMPAIGNS,
    columns: { updated_at: "at", name: "'News ' || n" },
    // Campaigns count their totals when they end.
    example: { name: "News", channel: "email", status: "sent", totals: JSON.stringify(TOTALS) },
  },
  {
    table: "campaign_recipients",
    count: RECIPIENTS,
    columns: {
      campaign_id: campaign,
      contact_id: "person",
      address: "'someone' || n || '@example.test'",
      sent_at: "at",
      last_at: "at",
    },
    example: { status: "sent", step_index: 1, done: '["first"]' },
  },
  {
    table: "campaign_messages",
    count: RECIPIENTS / 2,
    columns: {
      recipient_id: id("n"),
      campaign_id: campaign,
      sent_at: "at",
      outside_id: "'sent ' || n",
    },
    example: {
      recipient_id: "first",
      campaign_id: "first",
      step_id: "first",
      channel: "email",
      domain: "shop.test",
      subject: "News",
    },
  },
  { table: "workflows", count: WORKFLOWS, columns: { name: "'Workflow ' || n", is_active: "0" } },
  {
    table: "workflow_runs",
    // Each workflow keeps this many runs.
    count: WORKFLOWS * 1_000,
    columns: { entity_id: "person", workflow_id: id(`n % ${WORKFLOWS}`) },
    example: {
      workflow_id: "first",
      status: "completed",
      triggered_by: "event",
      entity_type: "contact",
      causes: "[]",
    },
  },
  {
    table: "activity",
    count: 1_300_000,
    columns: {
      entity_type: "'contact'",
      entity_id: "person",
      action: "iif(n % 13, 'campaign_sent', 'updated')",
      metadata: "json_object('name', 'Someone', 'contact_id', person)",
      occurred_at: "at",
    },
  },
];

/** Continues with an account from `fillAccount`. */
export function addYears(account: Account): void {
  account.connection.raw.exec("PRAGMA synchronous = OFF");
  for (const copies of COPIES) account.write((tx) => copy(tx, copies));
  account.connection.raw.exec("PRAGMA synchronous = FULL");
}

function copy(tx: Tx, { table, count, columns, example }: Copies): void {
  if (example) insert(tx, table, example);
  const makeIndexes = dropIndexes(tx, table);
  const names = tx
    .all<{ name: string }>("SELECT name FROM pragma_table_info(?)", table)
    .map(({ name }) => name);
  const values: Record<string, string> = { id: id("n"), created_at: "at", ...columns };
  tx.run(`CREATE TEMP TABLE examples AS SELECT * FROM ${table} LIMIT 100`);
  tx.run(
    `WITH RECURSIVE numbers (n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers LIMIT ${count}),
       copies AS MATERIALIZED (
         SELECT n, c.id AS person,
           strftime('%FT%H:%M:%fZ', ${FIRST_DAY} + n * ${THREE_YEARS} / ${count}, 'unixepoch') AS at
         FROM numbers CROSS JOIN contacts c ON c.rowid = n * ${SPREAD} % ${SIZE.contacts} + 1)
     INSERT INTO ${table} (${names.join(", ")})
     SELECT ${names.map((name) => values[name] ?? `e.${name}`).join(", ")} FROM copies
       CROSS JOIN examples e ON e.rowid = n % (SELECT count(*) FROM examples) + 1`,
  );
  tx.run("DROP TABLE examples");
  makeIndexes();
}
