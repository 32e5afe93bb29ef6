import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { testService } from "../../testing.ts";
import { fileTables } from "../files/schema.ts";
import { batchTables } from "../records/undo.ts";
import { settingTables } from "../settings/schema.ts";
import { storeTables } from "./schema.ts";
import { entityOf, isCounted, linksTo, tablesWhere } from "./tables.ts";

/** What people set up by hand, and what goes within minutes: to look through all of these takes no time. */
const FEW = new Set(
  `tags contact_statuses saved_views custom_fields meeting_types exchange_rates invoice_items billing_profiles invoice_schedules
   message_templates campaigns lead_forms signing_templates voicemail_drops followup_rules playbooks playbook_drafts
   scheduled_calls held_calls workflows webhooks inbound_webhooks batches events task_series`.split(
    /\s+/,
  ),
);

test("every table says what becomes of it, and of all that it names", async () => {
  const { account } = await testService().signUp();
  const columns = account
    .all<{ table: string; name: string }>(
      `SELECT t.name AS "table", c.name FROM sqlite_schema t JOIN pragma_table_info(t.name) c
       WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite_%' AND t.name <> 'schema_steps'
         -- What SQLite keeps for a search of its own.
         AND t.name NOT IN (SELECT name FROM pragma_table_list WHERE type = 'shadow')`,
    )
    .map(({ table, name }) => `${table}.${name}`);
  const inSchema = new Set(columns.map((column) => column.split(".")[0]));
  expect(Object.keys(account.tables).sort()).toEqual([...inSchema].sort());

  const declared = Object.entries(account.tables).flatMap(([table, choice]) =>
    [
      ...Object.entries(choice.links).flatMap(([column, { says = [] }]) => [column, ...says]),
      ...Object.keys(choice.names?.columns ?? {}),
      ...Object.keys(choice.files ?? {}),
      ...(isCounted(choice) ? ["size_bytes"] : []),
      ...(choice.same ?? []),
    ].map((column) => `${table}.${column}`),
  );
  expect(declared.filter((column) => !columns.includes(column))).toEqual([]);

  // What is a link in one table is one wherever it stands: a merge or a restore would else leave it behind.
  const links = new Set(Object.values(account.tables).flatMap(({ links }) => Object.keys(links)));
  const named = columns.filter((column) => links.has(column.split(".")[1] ?? ""));
  expect(named.filter((column) => !declared.includes(column))).toEqual([]);

  const targets = Object.values(account.tables).flatMap(({ links }) =>
    Object.values(links).flatMap(({ to }) => to),
  );
  expect(targets.filter((table) => !inSchema.has(table))).toEqual([]);
});

test("deleted rows, and what names a record, are found without a look at all others", async () => {
  const { account } = await testService().signUp();
  const { tables } = account;
  const asked = [
    ...tablesWhere(tables, ({ purged }) => purged).map((table) => ({
      table,
      where: "deleted_at <= ''",
    })),
    ...["contacts", "companies", "deals"].flatMap((of) =>
      linksTo(tables, of).map(({ table, column, kind }) => ({
        table,
        where: `${column} = '' AND ${kind ? `${kind} = '${entityOf(of)}'` : "deleted_at IS NULL"}`,
      })),
    ),
  ];
  const slow = asked.filter(({ table, where }) => {
    if (FEW.has(table)) return false;
    const plan = account.all<{ detail: string }>(
      `EXPLAIN QUERY PLAN SELECT rowid FROM ${table} WHERE ${where}`,
    );
    return plan.some(({ detail }) => detail.startsWith("SCAN"));
  });
  expect(slow).toEqual([]);
});

test("what serves every area names no area's table, so that whoever changes one finds its readers beside it", async () => {
  const { account } = await testService().signUp();
  const own = { ...storeTables, ...settingTables, ...fileTables, ...batchTables };
  const tables = Object.keys(account.tables).filter((table) => !(table in own));
  const used = new RegExp(`\\b(?:FROM|JOIN|INTO|UPDATE)\\s+(?:${tables.join("|")})\\b`, "g");
  const ground = join(import.meta.dirname, "..");
  const found = globSync("**/*.ts", { cwd: ground })
    .filter((path) => !/test(ing)?\.ts$/.test(path))
    .flatMap((path) => {
      const uses = readFileSync(join(ground, path), "utf8").match(used) ?? [];
      return uses.map((use) => `${path}: ${use}`);
    });
  expect(found).toEqual([]);
});
