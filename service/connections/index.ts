/**
 * Outbound and inbound webhooks, and the assistants that work in an account.
 *
 * A line in `service/actions.ts` is both a tool for assistants and an operation in `/openapi.json`.
 * `assistants/tools.ts` has the other tools. An assistant that signs in (`assistants/oauth/`) gets a grant, which ends
 * when its key is revoked.
 */
import type { Area } from "../core/area.ts";
import { ownerMailJob } from "../core/mail/owner-mail.ts";
import { revokeKeys } from "./assistants/keys.ts";
import { serveAssistants } from "./assistants/public.ts";
import { keyRoutes } from "./assistants/routes.ts";
import { serveLinks } from "./incoming/public.ts";
import { linkRoutes } from "./incoming/routes.ts";
import { deliverJob } from "./outgoing/deliveries.ts";
import { onRecordEvent } from "./outgoing/events.ts";
import { webhookRoutes } from "./outgoing/routes.ts";
import { connectionMigrations, connectionTables } from "./schema.ts";

export const connections: Area = {
  migrations: connectionMigrations,
  tables: connectionTables,
  jobs: { "connections.deliver": deliverJob, "connections.mail": ownerMailJob },
  listeners: { "connections.tell": onRecordEvent },
  signOut: revokeKeys,
  publicRoutes(app, service) {
    serveLinks(app, service);
    serveAssistants(app, service);
  },
  routes(app, service) {
    webhookRoutes(app, service);
    linkRoutes(app, service);
    keyRoutes(app, service);
  },
};
