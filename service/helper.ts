/** Answers what takes long in an account, one request after another; `http/helpers.ts` starts and ends it. */
import type { AddressInfo } from "node:net";
import { createAdaptorServer } from "@hono/node-server";
import { createService } from "./create-service.ts";
import { isHeavy, OWN_COMPUTER } from "./ground/http/helpers.ts";
import { startWatchdog, watch } from "./ground/store/watchdog.ts";

// Without the service nobody would learn what it still does.
startWatchdog();
watch("a helper", { seconds: 24 * 3_600, megabytes: 4_000 });

const [dataDir = "", place] = process.argv.slice(2);
/** How far the clock of who asks is ahead. */
let ahead = 0;
const service = createService({
  dataDir,
  env: process.env,
  now: () => new Date(Date.now() + ahead),
  ownComputer: place === OWN_COMPUTER,
  isHelper: true,
});
const server = createAdaptorServer({
  fetch(request) {
    if (!isHeavy(request)) return new Response(null, { status: 404 });
    ahead = Date.parse(request.headers.get("date") ?? "") - Date.now();
    return service.fetch(request);
  },
});
server.listen(0, "127.0.0.1", () => console.log((server.address() as AddressInfo).port));
process.stdin.on("end", () => process.exit()).resume();
