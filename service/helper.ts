/** Handles slow requests in a process of its own, one after another. `http/helpers.ts` starts and ends it. */
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { createAdaptorServer } from "@hono/node-server";
import { HELPER_KEY } from "./core/http/helpers.ts";
import { startTimeLimit, startWatchdog } from "./core/store/watchdog.ts";
import { createService } from "./create-service.ts";

export function startHelper(dataDir: string, ownComputer: boolean): void {
  // Without the main process, nobody would get the results.
  startWatchdog();
  startTimeLimit("a helper", { seconds: 24 * 3_600, megabytes: 4_000 });

  /** The difference between this computer's clock and that of the main process. */
  let clockOffsetMs = 0;
  const now = () => new Date(Date.now() + clockOffsetMs);
  const service = createService({ dataDir, env: process.env, now, ownComputer, isHelper: true });
  const server = createAdaptorServer({
    fetch(request) {
      const isFromService =
        request.headers.get(HELPER_KEY.header) === process.env[HELPER_KEY.variable];
      if (!isFromService) return new Response(null, { status: 404 });
      clockOffsetMs = Date.parse(request.headers.get("date") ?? "") - Date.now();
      return service.fetch(request);
    },
  }) as Server;
  // A backup of several gigabytes needs more than the default limit of five minutes.
  server.requestTimeout = 0;
  server.listen(0, "127.0.0.1", () => console.log((server.address() as AddressInfo).port));
  process.stdin.on("end", () => process.exit()).resume();
}
