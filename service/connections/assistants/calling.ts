/** One call of a tool, whichever way it came. */
import { z } from "zod";
import { check } from "../../http/read.ts";
import { refuse } from "../../refusal.ts";
import type { Work } from "./tool.ts";
import { TOOLS } from "./tools.ts";

const anything = z.record(z.string(), z.unknown());

export async function callTool(work: Work, name: string, fields: unknown): Promise<object> {
  const tool = Object.hasOwn(TOOLS, name) ? TOOLS[name] : undefined;
  if (!tool) throw refuse("NOT_FOUND", `There is no tool called "${name.slice(0, 80)}".`);
  const given = check(tool.isChecked ? anything : tool.takes, fields, "INVALID_BODY");
  return (await tool.run(work, given)) as object;
}

export interface Described {
  name: string;
  what: string;
  reads: boolean;
  schema: { type: "object"; [key: string]: unknown };
}

let described: Described[] | undefined;

/** Worked out once, when the first one asks. */
export function describeTools(): Described[] {
  described ??= Object.entries(TOOLS).map(([name, { what, takes, reads = false }]) => {
    const { $schema: _, ...schema } = z.toJSONSchema(takes, {
      io: "input",
      unrepresentable: "any",
      override: ({ jsonSchema }) => oneTypeEach(jsonSchema),
    });
    return { name, what, reads, schema: { ...schema, type: "object" } };
  });
  return described;
}

/** Some assistants take no list of types. */
function oneTypeEach(schema: { type?: unknown; anyOf?: object[] }): void {
  const { type: types } = schema;
  if (!Array.isArray(types)) return;
  delete schema.type;
  schema.anyOf = types.map((type) => ({ type }));
}
