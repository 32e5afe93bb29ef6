import { expect, test } from "vitest";
import { testService } from "../../testing.ts";
import { isCounted } from "./tables.ts";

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
