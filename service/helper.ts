/** Answers what takes long in an account, one request after another; `http/helpers.ts` starts and ends it. */
import type { AddressInfo } from "node:net";
import { createAdaptorServer } from "@hono/node-server";
import { createService } from "./create-service.ts";
import { isHeavy } from "./ground/http/helpers.ts";

const [dataDir = ""] = process.argv.slice(2);
const service = createService({ dataDir, env: process.env, isHelper: true });
const server = createAdaptorServer({
  fetch: (request) =>
    isHeavy(request) ? service.fetch(request) : new Response(null, { status: 404 }),
});
server.listen(0, "127.0.0.1", () => console.log((server.address() as AddressInfo).port));
process.stdin.on("end", () => process.exit()).resume();
