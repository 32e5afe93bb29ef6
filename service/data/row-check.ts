/** Checks the rows of a backup before they are stored, because anybody may have written the file. */
import { z } from "zod";
import type { Tx } from "../core/store/account.ts";
import { json, time } from "../core/store/values.ts";

type Row = Record<string, unknown>;

interface Column {
  name: string;
  type: string;
}

/** Characters. A text may be a whole email. */
const MAX_TEXT_LENGTH = 20_000_000;

const flag = z.literal([0, 1], "is neither 0 nor 1");
/** New positions and numbers are the largest one plus 1, which has to stay a safe integer. */
const MAX_NUMBER = 1e15;
const number = z
  .int("is not a whole number")
  .min(-MAX_NUMBER, "is too small")
  .max(MAX_NUMBER, "is too large");
const text = z.string("is not a text").max(MAX_TEXT_LENGTH, "is too long");
const id = text.min(1, "is empty").max(100, "is too long");

/** The format in which the program writes times. */
const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;

const isShort = (value: unknown) =>
  typeof value === "string" && value.length > 0 && value.length <= 100;
/** Schemas are slow for millions of rows, so these quick checks accept most values without them. */
const QUICK_CHECKS = new Map<z.ZodType, (value: unknown) => boolean>([
  [text, isShort],
  [id, isShort],
  [number, (value) => Number.isInteger(value) && Math.abs(value as number) < 1e9],
  [flag, (value) => value === 0 || value === 1],
  [time, (value) => INSTANT.test(String(value)) && !Number.isNaN(Date.parse(String(value)))],
]);

/** Returns a function that says what is wrong with a row, or nothing. */
export function rowCheck(tx: Tx, table: string): (row: unknown) => string | undefined {
  const columns = tx.all<Column>(`SELECT name, type FROM pragma_table_info('${table}')`);
  const ownChecks = tx.tables[table]?.values ?? {};
  const checks = columns.map(({ name, type }) => {
    const general = generalChecks(name, type);
    // The last schema is the strictest.
    if (!ownChecks[name])
      return { name, isSound: QUICK_CHECKS.get(general.at(-1) as z.ZodType), schemas: general };
    return { name, schemas: [...general, ownChecks[name]] };
  });
  return (row) => {
    if (typeof row !== "object" || row === null || Array.isArray(row)) return "is no record";
    if (!Object.hasOwn(row, "id") || (row as Row).id === null) return "id is missing";
    for (const { name, isSound, schemas } of checks) {
      const value = Object.hasOwn(row, name) ? (row as Row)[name] : null;
      if (value === null || isSound?.(value)) continue;
      for (const schema of schemas) {
        const [issue] = schema.safeParse(value).error?.issues ?? [];
        if (issue) return faultText(name, issue.message);
      }
    }
  };
}

/** The schema library's own messages begin with a capital letter, so they follow a colon. */
function faultText(column: string, fault: string): string {
  return `${column.replaceAll("_", " ")}${/^[A-Z]/.test(fault) ? ":" : ""} ${fault}`;
}

function generalChecks(column: string, type: string): z.ZodType[] {
  if (type === "REAL") return [z.number("is not a number")];
  if (type === "INTEGER") return column.startsWith("is_") ? [number, flag] : [number];
  if (column === "id") return [id];
  if (column.endsWith("_at")) return [text, time];
  return column.endsWith("_json") ? [text, json] : [text];
}

export function nameOfRow(row: unknown): string {
  const { name, title, first_name, last_name, key, id } = Object(row) as Row;
  const person = [first_name, last_name].filter((part) => part && typeof part === "string");
  const label = [name, title, person.join(" "), key, id].find(
    (value) => value && typeof value === "string",
  );
  return String(label ?? "a record without a name").slice(0, 60);
}
