/** Webhooks out and in, and the assistants that work in an account. */
import type { Area } from "../area.ts";
import { serveAssistants } from "./assistants/public.ts";
import { keyRoutes } from "./assistants/routes.ts";
import { serveLinks } from "./incoming/public.ts";
import { linkRoutes } from "./incoming/routes.ts";
import { deliverJob } from "./outgoing/deliveries.ts";
import { webhookRoutes } from "./outgoing/routes.ts";
import { tellingWebhooks } from "./outgoing/telling.ts";
import { ownerMailJob } from "./owner-mail.ts";
import { connectionSteps, connectionTables } from "./schema.ts";

export const connections: Area = {
  steps: connectionSteps,
  tables: connectionTables,
  jobs: { "connections.deliver": deliverJob, "connections.mail": ownerMailJob },
  listeners: { "connections.tell": tellingWebhooks },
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
