/** The reads of the desktop: SQL against the signed-in account's own file, within what its areas have opened. */
import { setImmediate } from "node:timers/promises";
import { z } from "zod";
import type { Area } from "../area.ts";
import { readBody } from "./read.ts";

const MEGABYTE = 1024 * 1024;

const value = z.union([z.string(), z.number(), z.boolean(), z.null()]);
const statement = z.object({
  sql: z.string().max(100_000),
  args: z.array(value).max(32_766).default([]),
});
const body = z.union([
  z.object({ batch: z.array(statement).max(1_000), mode: z.string().optional() }),
  statement.extend({ format: z.literal("json").optional() }),
]);

export const sqlProxy: Pick<Area, "routes"> = {
  routes(app) {
    app.post("/internal/desktop-sql", async (c) => {
      const request = await readBody(c, body, { limit: 64 * MEGABYTE });
      const { proxy } = c.var.account;
      if ("batch" in request) {
        return c.json({ results: proxy.runBatch(request.batch) });
      }
      if (request.format === "json") {
        const pieces = proxy.runJson(request);
        const first = pieces.next();
        return c.body(streamed(first, pieces), 200, { "content-type": "application/json" });
      }
      return c.json(proxy.run(request));
    });
  },
};

/** Other requests are served between two pieces. */
function streamed(
  first: IteratorResult<Uint8Array, void>,
  pieces: Generator<Uint8Array, void>,
): ReadableStream {
  let next = first;
  return new ReadableStream(
    {
      async pull(controller) {
        if (next.done) return controller.close();
        controller.enqueue(next.value);
        await setImmediate();
        next = pieces.next();
      },
      cancel: () => void pieces.return(),
    },
    { highWaterMark: 0 },
  );
}
