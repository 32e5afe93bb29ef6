/** Starts the account service: `npm run service`, or the program on the user's computer. */
import { homedir } from "node:os";
import { join } from "node:path";
import { serve } from "@hono/node-server";
import { createService } from "./service.ts";

const TICK = 1_000;

const dataDir = process.env.HALVERY_SERVICE_DATA ?? join(homedir(), ".halvery-service");
const service = createService({
  dataDir,
  env: process.env,
  ownComputer: Boolean(process.env.HALVERY_SERVICE_CHILD),
});

const server = serve(
  {
    fetch: service.fetch,
    hostname: process.env.HALVERY_SERVICE_HOST ?? "127.0.0.1",
    port: Number(process.env.HALVERY_SERVICE_PORT ?? 0),
  },
  ({ port }) => console.log(JSON.stringify({ port })),
);

let ticking = false;
setInterval(async () => {
  if (ticking) return;
  ticking = true;
  await service.tick().catch((error) => console.error("[jobs]", error));
  ticking = false;
}, TICK);

function stop(): void {
  server.close();
  service.close();
  process.exit(0);
}
process.on("SIGTERM", stop);
process.on("SIGINT", stop);
// Started by the program, it ends with the program, however that ended.
if (process.env.HALVERY_SERVICE_CHILD) process.stdin.on("end", stop).resume();
