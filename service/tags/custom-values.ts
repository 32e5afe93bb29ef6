/** Reads, checks and stores the values that records have in custom fields. */
import type { CustomFieldRecord, FieldEntity } from "../../domain/api/tags.ts";
import {
  type AmountFormat,
  readFieldValue,
  readTypedNumber,
  writesDayFirst,
} from "../../domain/typed.ts";
import { refuse } from "../core/refusal.ts";
import { accountCountry } from "../core/settings/country.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { accountAmountFormat } from "../deals/typed-value.ts";
import { customFields } from "./custom-fields.ts";

interface ValueFormat extends AmountFormat {
  isDayFirst: boolean;
}

/** How people in the account's country write numbers and dates. */
export const accountValueFormat = (db: Db): ValueFormat => ({
  ...accountAmountFormat(db),
  isDayFirst: writesDayFirst(accountCountry(db)),
});

/** Converts a typed text to a value of the field. Returns undefined if it doesn't fit. */
export function fieldValue(
  field: CustomFieldRecord,
  text: string,
  { isDayFirst, ...amountFormat }: ValueFormat,
): string | undefined {
  const fits = fitsField(field, text);
  if (field.type === "number") {
    const number = readTypedNumber(text, amountFormat);
    if (!fits || (number !== null && number !== Number(text))) return number?.toString();
    // Removes the zero that `toUnambiguousText` has added, but keeps those of "0012" and "5.00".
    return text.replace(/(?<=^\d{1,3}\.\d{3})0$/, "");
  }
  if (fits) return text;
  const read = readFieldValue(field.options ?? field.type, text, isDayFirst)?.toString();
  return read !== undefined && fitsField(field, read) ? read : undefined;
}

function fitsField({ type, options }: CustomFieldRecord, value: string): boolean {
  if (type === "number") return value.trim() !== "" && Number.isFinite(Number(value));
  if (type === "date") return isDate(value);
  if (type === "select") return options?.includes(value) ?? false;
  return true;
}

function isDate(value: string): boolean {
  try {
    return Temporal.PlainDate.from(value, { overflow: "reject" }).toString() === value;
  } catch {
    return false;
  }
}

const isSameValue = ({ type }: CustomFieldRecord, a: string | null, b: string | null): boolean =>
  a === b || (type === "number" && Boolean(a && b) && Number(a) === Number(b));

/**
 * Null or an empty text clears a value. Returns whether a value has changed. Numbers have to be plain, such as 12.125,
 * because the window and programs write them so. Typed ones go through `fieldValue` first.
 */
export function setCustomFieldValues(
  tx: Tx,
  entity: FieldEntity,
  entityId: string,
  values: Record<string, string | null>,
): boolean {
  const entries = Object.entries(values);
  if (entries.length === 0) return false;
  let hasChanged = false;
  const fields = new Map(customFields(tx, entity).map((field) => [field.field_key, field]));
  for (const [key, given] of entries) {
    const field = fields.get(key);
    if (!field) throw refuse("INVALID_BODY", `There is no field "${key}".`, { field: key });
    const row = tx.get<{ id: string; value: string | null }>(
      `SELECT id, value FROM custom_field_values
       WHERE entity_id = ? AND custom_field_id = ? AND deleted_at IS NULL`,
      entityId,
      field.id,
    );
    const [current = null, typed] = [row?.value, given?.trim() ? given : null];
    // An unchanged value is accepted, even if its choice was deleted since.
    if (typed === current) continue;
    const isPlain = !typed || fitsField(field, typed);
    const value = isPlain ? typed : fieldValue(field, typed, accountValueFormat(tx));
    if (value === undefined) {
      const wanted = field.type === "select" ? "one of its choices" : `a ${field.type}`;
      throw refuse("INVALID_BODY", `${field.name}: "${typed?.slice(0, 80)}" is not ${wanted}.`, {
        field: key,
      });
    }
    if (isSameValue(field, value, current)) continue;
    hasChanged = true;
    if (row) update(tx, "custom_field_values", row.id, { value });
    else
      insert(tx, "custom_field_values", { custom_field_id: field.id, entity_id: entityId, value });
  }
  return hasChanged;
}

/** Returns the filled fields of a record, as the reply for the whole record contains them. */
export function customFieldValuesOf(
  db: Db,
  entityId: string,
): { name: string; type: string; value: string }[] {
  return db.all(
    `SELECT f.name, f.type, v.value FROM custom_field_values v
     JOIN custom_fields f ON f.id = v.custom_field_id AND f.deleted_at IS NULL
     WHERE v.entity_id = ? AND v.deleted_at IS NULL AND v.value IS NOT NULL ORDER BY f.position`,
    entityId,
  );
}
