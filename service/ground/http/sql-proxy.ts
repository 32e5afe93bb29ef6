/** The reads of the desktop: SQL against the signed-in account's own file, within what its areas have opened. */
import { setImmediate } from "node:timers/promises";
import type { Area } from "../area.ts";
import { waitUntilFree } from "../store/wait-until-free.ts";
import { readJson } from "./read.ts";
import { answerSql, MAX_SQL_REQUEST_BYTES } from "./sql-request.ts";

export const SQL_PATH = "/internal/desktop-sql";
/** As desktops begin what only reads. Everything else may write, and waits for whoever does. */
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

/** Most lists are no longer, and come sooner in one reply than in a stream. */
const PIECES_AT_ONCE = 4;
/** Milliseconds, where each row takes its time. */
const MAX_MS_AT_ONCE = 20;

/** Throws what the first pieces throw. Other requests are served between two later ones. */
function streamed(pieces: Generator<Uint8Array, void>): ReadableStream | Uint8Array<ArrayBuffer> {
  const ready: Uint8Array[] = [];
  const start = performance.now();
  const isMore = () => ready.length < PIECES_AT_ONCE && performance.now() - start < MAX_MS_AT_ONCE;
  let next = pieces.next();
  for (; !next.done && isMore(); next = pieces.next()) ready.push(next.value);
  const begun = Buffer.concat(ready);
  if (next.done) return begun;
  return new ReadableStream(
    {
      start: (controller) => controller.enqueue(begun),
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
