import { parentPort, workerData } from "node:worker_threads";
import { areas } from "../areas.ts";
import { refusalFor } from "../http/failure.ts";
import { openAccount } from "../store/account.ts";
import { openSqlite } from "../store/sqlite.ts";
import type { Tables } from "../store/tables.ts";
import type { RestoreOrder, RestoreOutcome } from "./restore-apart.ts";
import { restore } from "./restore-work.ts";

const { account, work } = workerData as RestoreOrder;
const { id, path, now } = account;
const opened = openAccount({
  id,
  path,
  tables: Object.assign({}, ...areas.map((area) => area.tables)) as Tables,
  now: () => new Date(now),
  connect: () => openSqlite(path, { patience: 5_000 }),
});
const tell = (outcome: RestoreOutcome) => parentPort?.postMessage(outcome);
try {
  tell({ reply: restore(opened, work) });
} catch (error) {
  const { code, message, details } = refusalFor(error);
  tell({ refusal: { code, message, details } });
} finally {
  opened.close();
}
