/** The reads of the desktop: SQL against the signed-in account's own file, within what its areas have opened. */
import { setImmediate } from "node:timers/promises";
import type { Area } from "../area.ts";
import { readJson } from "./read.ts";
import { answerSql, LONGEST_SQL_REQUEST } from "./sql-request.ts";

export const SQL_PATH = "/internal/desktop-sql";

export const sqlProxy: Pick<Area, "routes"> = {
  routes(app, { sqlWorkers }) {
    app.post(SQL_PATH, async (c) => {
      const body = await readJson(c, LONGEST_SQL_REQUEST);
      const { account } = c.var;
      const reply = sqlWorkers
        ? await sqlWorkers.run(account, body, c.req.raw.signal)
        : streamed(answerSql(account.proxy, body));
      return c.body(reply, 200, { "content-type": "application/json" });
    });
  },
};

/** Throws what the first piece throws. Other requests are served between two pieces. */
function streamed(pieces: Generator<Uint8Array, void>): ReadableStream | Uint8Array<ArrayBuffer> {
  const first = pieces.next();
  let next = pieces.next();
  if (next.done) return first.value as Uint8Array<ArrayBuffer>;
  return new ReadableStream(
    {
      start: (controller) => controller.enqueue(first.value),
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
