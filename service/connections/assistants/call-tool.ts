/** Calls a tool for an assistant, whichever protocol it uses. */
import { z } from "zod";
import { check } from "../../core/http/read.ts";
import { refuse } from "../../core/refusal.ts";
import { runOnceAsync } from "../../core/store/done-once.ts";
import { waitUntilFree } from "../../core/store/wait-until-free.ts";
import { type Assistant, assertInUse } from "./keys.ts";
import type { ToolContext } from "./tool.ts";
import { TOOLS } from "./tools.ts";

const request_id = z
  .string()
  .min(1)
  .max(100)
  .describe(
    "A new one of your own for each thing you do. A call that is repeated with the same one, as when its reply was lost, does nothing twice.",
  );

const called = z.looseObject({ request_id: request_id.optional() });

export async function callTool(
  work: ToolContext & Assistant,
  name: string,
  fields: unknown,
): Promise<object> {
  assertInUse(work.account, work.by);
  const tool = Object.hasOwn(TOOLS, name) ? TOOLS[name] : undefined;
  if (!tool) throw refuse("NOT_FOUND", `There is no tool called "${name.slice(0, 80)}".`);
  const { request_id, ...given } = check(called, fields, "INVALID_BODY");
  if (tool.reads) {
    return (await tool.run(work, check(tool.takes, given, "INVALID_BODY"))) as object;
  }
  if (tool.sends && !request_id) {
    throw refuse("INVALID_BODY", "request_id is missing: make up a new one for each thing you do.");
  }
  const read = check(tool.takes, given, "INVALID_BODY");
  await waitUntilFree(work.account);
  const run = async (account = work.account) =>
    (await tool.run({ ...work, account }, tool.isChecked ? given : read)) as object;
  if (!request_id) return run();
  return runOnceAsync(work.account, `assistant ${name} ${request_id}`, { fields: read, run });
}

export interface ToolDescription {
  name: string;
  what: string;
  reads: boolean;
  schema: { type: "object"; [key: string]: unknown };
}

let described: ToolDescription[] | undefined;

/** Created when the first assistant asks for them. */
export function describeTools(): ToolDescription[] {
  described ??= Object.entries(TOOLS).map(([name, { what, takes, sends, reads = false }]) => {
    const id = { request_id: sends ? request_id : request_id.optional() };
    const { $schema: _, ...schema } = z.toJSONSchema(reads ? takes : takes.safeExtend(id), {
      io: "input",
      unrepresentable: "any",
      override: ({ jsonSchema }) => {
        oneTypeEach(jsonSchema);
        // The format says the same in one word, and assistants have to read all of this.
        if (jsonSchema.format) delete jsonSchema.pattern;
      },
    });
    return { name, what, reads, schema: { ...schema, type: "object" } };
  });
  return described;
}

/** Some assistants don't understand a list of types. */
function oneTypeEach(schema: { type?: unknown; anyOf?: object[] }): void {
  const { type: types } = schema;
  if (!Array.isArray(types)) return;
  delete schema.type;
  schema.anyOf = types.map((type) => ({ type }));
}
