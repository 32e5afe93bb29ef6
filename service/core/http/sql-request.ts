import { z } from "zod";
import type { SqlProxy } from "../store/guard.ts";
import { parseBody } from "./read.ts";

export const MAX_SQL_REQUEST_BYTES = 8 * 1024 * 1024;

const value = z.union([z.string(), z.number(), z.boolean(), z.null()]);
const statement = z.object({
  sql: z.string().max(100_000),
  args: z.array(value).max(32_766).default([]),
});
const request = z.union([
  z.object({ batch: z.array(statement).max(1_000), mode: z.string().optional() }),
  statement.extend({ format: z.literal("json").optional() }),
]);

/** Yields a list in pieces, and everything else at once. */
export function* answerSql(proxy: SqlProxy, body: Buffer): Generator<Uint8Array, void> {
  const query = parseBody(body, request);
  if ("batch" in query) yield json({ results: proxy.runBatch(query.batch) });
  else if (query.format === "json") yield* proxy.runJson(query);
  else yield json(proxy.run(query));
}

function json(reply: object): Buffer {
  return Buffer.from(JSON.stringify(reply));
}
