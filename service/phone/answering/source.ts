/** Turns `function.ts` into the JavaScript that Twilio runs, with a handler. */
import { readFileSync } from "node:fs";
import { stripTypeScriptTypes } from "node:module";
import { join } from "node:path";

const HANDLER = `
exports.handler = async (context, event, callback) => {
  const reply = new Twilio.Response();
  reply.appendHeader("Content-Type", "text/xml");
  reply.setBody("<Response>" + (await answer(context, event, new Date())) + "</Response>");
  callback(null, reply);
};
`;

let source: string | undefined;

export function functionSource(): string {
  if (source) return source;
  const code = readFileSync(join(import.meta.dirname, "function.ts"), "utf8");
  source = withoutTypes(code).replace(/^export /gm, "") + HANDLER;
  return source;
}

/** Node runs TypeScript by this function itself, but warns everybody else who uses it. */
function withoutTypes(code: string): string {
  const { emitWarning } = process;
  process.emitWarning = () => {};
  try {
    return stripTypeScriptTypes(code);
  } finally {
    process.emitWarning = emitWarning;
  }
}
