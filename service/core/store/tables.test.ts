import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { testService } from "../../testing.ts";
import { fileTables } from "../files/schema.ts";
import { batchTables } from "../records/undo.ts";
import { settingTables } from "../settings/schema.ts";
import { storeTables } from "./schema.ts";
import { entityOf, isCounted, linksTo, tablesWhere } from "./tables.ts";

/** Tables that stay small, because people fill them by hand, or their rows are soon deleted. They need no index. */
const FEW = new Set(
  `tags contact_statuses saved_views custom_fields meeting_types exchange_rates invoice_items billing_profiles invoice_schedules
   message_templates campaigns lead_forms signing_templates voicemail_drops followup_rules playbooks playbook_drafts
   scheduled_calls held_calls workflows webhooks inbound_webhooks batches events task_series`.split(
    /\s+/,
  ),
);

test("every table and every link to another table is declared", async () => {
  const { account } = await testService().signUp();
  const columns = account
    .all<{ table: string; name: string }>(
      `SELECT t.name AS "table", c.name FROM sqlite_schema t JOIN pragma_table_info(t.name) c
       WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite_%' AND t.name <> 'schema_steps'
         -- The tables that SQLite creates for its full-text search.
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

  // A column that is a link in one table must be declared in all. Otherwise a merge or a restore would forget it.
  const links = new Set(Object.values(account.tables).flatMap(({ links }) => Object.keys(links)));
  const named = columns.filter((column) => links.has(column.split(".")[1] ?? ""));
  expect(named.filter((column) => !declared.includes(column))).toEqual([]);

  const targets = Object.values(account.tables).flatMap(({ links }) =>
    Object.values(links).flatMap(({ to }) => to),
  );
  expect(targets.filter((table) => !inSchema.has(table))).toEqual([]);
});

test("deleted rows, and rows that link to a record, are found by an index", async () => {
  const { account } = await testService().signUp();
  const { tables } = account;
  const queries = [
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
  const slow = queries.filter(({ table, where }) => {
    if (FEW.has(table)) return false;
    const plan = account.all<{ detail: string }>(
      `EXPLAIN QUERY PLAN SELECT rowid FROM ${table} WHERE ${where}`,
    );
    return plan.some(({ detail }) => detail.startsWith("SCAN"));
  });
  expect(slow).toEqual([]);
});

test("shared code uses no table of an area, so that all code that reads a table is in its area", async () => {
  const { account } = await testService().signUp();
  const own = { ...storeTables, ...settingTables, ...fileTables, ...batchTables };
  const tables = Object.keys(account.tables).filter((table) => !(table in own));
  const used = new RegExp(`\\b(?:FROM|JOIN|INTO|UPDATE)\\s+(?:${tables.join("|")})\\b`, "g");
  const core = join(import.meta.dirname, "..");
  const found = globSync("**/*.ts", { cwd: core })
    .filter((path) => !/test(ing)?\.ts$/.test(path))
    .flatMap((path) => {
      const uses = readFileSync(join(core, path), "utf8").match(used) ?? [];
      return uses.map((use) => `${path}: ${use}`);
    });
  expect(found).toEqual([]);
});
