/**
 * Stores as much of a post as possible, because a lead mustn't be lost over a date that can't be read. Values that
 * their field refuses go into a note.
 */
import { FIELD_ENTITIES } from "../../../domain/api/tags.ts";
import { textOf as wordsOf } from "../../../domain/workflows/mapping.ts";
import { type ActionName, type Actions, act } from "../../actions.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Tx } from "../../core/store/account.ts";
import { customFields } from "../../tags/custom-fields.ts";
import { accountValueFormat, fieldValue } from "../../tags/custom-values.ts";

type Given = Record<string, unknown>;

export interface PostContext {
  tx: Tx;
  leftovers: string[];
}

export function addLeftover({ leftovers }: PostContext, field: string, value: unknown): void {
  const label = field.replaceAll("_", " ");
  leftovers.push(`${label.charAt(0).toUpperCase()}${label.slice(1)}: ${wordsOf(value)}`);
}

/** Anyone can send thousands of wrong fields. */
const MAX_TRIES = 20;

/** Performs an action without the fields that are refused. Throws if the action needs one of them. */
export function actLeniently<Name extends ActionName>(
  context: PostContext,
  name: Name,
  given: Given,
  id?: string,
): ReturnType<Actions[Name]["run"]> {
  const { tx } = context;
  let fields = withReadCustomFields(tx, name, given);
  let firstError: unknown;
  const refused: [string, unknown][] = [];
  for (;;) {
    tx.run("SAVEPOINT attempt");
    try {
      const result = act(tx, name, fields, id);
      for (const [field, value] of refused) addLeftover(context, field, value);
      return result;
    } catch (error) {
      tx.run("ROLLBACK TO attempt");
      const without = withoutFaulty(fields, error, refused.length >= MAX_TRIES);
      if (!without) throw firstError ?? error;
      firstError ??= error;
      refused.push(without.faulty);
      fields = without.fields;
    } finally {
      tx.run("RELEASE attempt");
    }
  }
}

/** Forms send numbers as people type them: "12.000 EUR". A number in the JSON is plain. */
function withReadCustomFields(tx: Tx, name: ActionName, given: Given): Given {
  const entity = FIELD_ENTITIES.find((entity) => name.startsWith(`${entity}.`));
  if (!entity || typeof given.custom_fields !== "object" || !given.custom_fields) return given;
  const format = accountValueFormat(tx);
  const fields = new Map(customFields(tx, entity).map((field) => [field.field_key, field]));
  const read = (key: string, value: unknown) => {
    if (typeof value === "number") return String(value);
    const field = fields.get(key);
    return (field && typeof value === "string" && fieldValue(field, value, format)) || value;
  };
  const entries = Object.entries(given.custom_fields);
  const custom_fields = Object.fromEntries(entries.map(([key, value]) => [key, read(key, value)]));
  return { ...given, custom_fields };
}

interface Without {
  fields: Given;
  faulty: [name: string, value: unknown];
}

function withoutFaulty(fields: Given, error: unknown, isMany: boolean): Without | undefined {
  const { field } = (error instanceof Refusal ? error.details : {}) as { field?: string };
  const name = field?.split(".")[0] ?? "";
  if (Object.hasOwn(fields, name)) {
    const { [name]: value, ...others } = fields;
    return { fields: others, faulty: [name, value] };
  }
  const customFields = fields.custom_fields as Given | undefined;
  if (typeof customFields !== "object" || !customFields || !Object.hasOwn(customFields, name))
    return undefined;
  if (isMany) {
    const { custom_fields: _, ...others } = fields;
    return { fields: others, faulty: ["custom_fields", customFields] };
  }
  const { [name]: value, ...custom_fields } = customFields;
  return { fields: { ...fields, custom_fields }, faulty: [name, value] };
}
