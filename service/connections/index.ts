/**
 * Webhooks out and in, and the assistants that work in an account.
 *
 * What goes out is a row that keeps its bytes and its id over all attempts; what comes in happens whole or not at all.
 * A line in `service/actions.ts` is at once a tool for assistants and an operation in `/openapi.json`; what they can do
 * besides stands in `assistants/tools.ts`. Who signs in there (`assistants/oauth/`) gets a grant, and revoking its key
 * ends the grant.
 */
import type { Area } from "../ground/area.ts";
import { ownerMailJob } from "../ground/mail/owner-mail.ts";
import { revokeKeys } from "./assistants/keys.ts";
import { serveAssistants } from "./assistants/public.ts";
import { keyRoutes } from "./assistants/routes.ts";
import { serveLinks } from "./incoming/public.ts";
import { linkRoutes } from "./incoming/routes.ts";
import { deliverJob } from "./outgoing/deliveries.ts";
import { webhookRoutes } from "./outgoing/routes.ts";
import { tellingWebhooks } from "./outgoing/telling.ts";
import { connectionSteps, connectionTables } from "./schema.ts";

export const connections: Area = {
  steps: connectionSteps,
  tables: connectionTables,
  jobs: { "connections.deliver": deliverJob, "connections.mail": ownerMailJob },
  listeners: { "connections.tell": tellingWebhooks },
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
