/**
 * Runs the SQL of desktops in the signed-in user's account. Only tables and columns that areas have opened can be
 * used.
 */
import { setImmediate } from "node:timers/promises";
import type { Area } from "../area.ts";
import { waitUntilFree } from "../store/wait-until-free.ts";
import { readJson } from "./read.ts";
import { answerSql, MAX_SQL_REQUEST_BYTES } from "./sql-request.ts";

export const SQL_PATH = "/internal/desktop-sql";
/** Matches requests that only read. Others may write, so they wait while another process writes. */
const READS = /^\{"sql":"(\s|\\n)*(SELECT|WITH)\b/i;
const START_LENGTH = 200;

export const sqlProxy: Pick<Area, "routes"> = {
  routes(app, { sqlWorkers }) {
    app.post(SQL_PATH, async (c) => {
      const body = await readJson(c, MAX_SQL_REQUEST_BYTES);
      const { account } = c.var;
      if (!READS.test(body.toString("latin1", 0, START_LENGTH))) await waitUntilFree(account);
      const reply = sqlWorkers
        ? await sqlWorkers.run(account, body, c.req.raw.signal)
        : streamed(answerSql(account.proxy, body));
      return c.body(reply, 200, { "content-type": "application/json" });
    });
  },
};

/** Most lists fit into these pieces, and one reply is faster than a stream. */
const PIECES_AT_ONCE = 4;
/** A limit for lists whose rows take long. */
const MAX_MS_AT_ONCE = 20;

/** Returns a short list at once, and a long one as a stream. Other requests are served between its pieces. */
function streamed(pieces: Generator<Uint8Array, void>): ReadableStream | Uint8Array<ArrayBuffer> {
  const ready: Uint8Array[] = [];
  const start = performance.now();
  const isMore = () => ready.length < PIECES_AT_ONCE && performance.now() - start < MAX_MS_AT_ONCE;
  let next = pieces.next();
  for (; !next.done && isMore(); next = pieces.next()) ready.push(next.value);
  const firstPieces = Buffer.concat(ready);
  if (next.done) return firstPieces;
  return new ReadableStream(
    {
      start: (controller) => controller.enqueue(firstPieces),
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
