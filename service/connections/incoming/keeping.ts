/**
 * What can be kept of a post is kept: nobody looks at it while it comes in, and a lead mustn't be lost over a date that
 * can't be read. A value that its field doesn't take is left over, and stands in a note.
 */
import { textOf as wordsOf } from "../../../domain/workflows/mapping.ts";
import { type ActionName, type Actions, act } from "../../actions.ts";
import { Refusal } from "../../ground/refusal.ts";
import type { Tx } from "../../ground/store/account.ts";

type Given = Record<string, unknown>;

export interface Keeping {
  tx: Tx;
  /** As lines of text. */
  left: string[];
}

export function leave({ left }: Keeping, field: string, value: unknown): void {
  const label = field.replaceAll("_", " ");
  left.push(`${label.charAt(0).toUpperCase()}${label.slice(1)}: ${wordsOf(value)}`);
}

/** Somebody may make up thousands of fields. */
const MOST_TRIES = 20;

/** Refuses what lacks something that it needs. */
export function keep<Name extends ActionName>(
  keeping: Keeping,
  name: Name,
  given: Given,
  id?: string,
): ReturnType<Actions[Name]["run"]> {
  const { tx } = keeping;
  let fields = given;
  let first: unknown;
  const over: [string, unknown][] = [];
  for (;;) {
    tx.run("SAVEPOINT kept");
    try {
      const made = act(tx, name, fields, id);
      for (const [field, value] of over) leave(keeping, field, value);
      return made;
    } catch (error) {
      tx.run("ROLLBACK TO kept");
      const without = withoutFaulty(fields, error, over.length >= MOST_TRIES);
      if (!without) throw first ?? error;
      first ??= error;
      over.push(without.faulty);
      fields = without.fields;
    } finally {
      tx.run("RELEASE kept");
    }
  }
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
  const own = fields.custom_fields as Given | undefined;
  if (typeof own !== "object" || !own || !Object.hasOwn(own, name)) return undefined;
  if (isMany) {
    const { custom_fields: _, ...others } = fields;
    return { fields: others, faulty: ["custom_fields", own] };
  }
  const { [name]: value, ...custom_fields } = own;
  return { fields: { ...fields, custom_fields }, faulty: [name, value] };
}
