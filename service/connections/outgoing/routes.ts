/** The endpoints of outbound webhooks. */
import type { TestQueued, WebhookCreated } from "../../../domain/api/connections.ts";
import type { App } from "../../core/area.ts";
import { readBody } from "../../core/http/read.ts";
import type { Service } from "../../core/service.ts";
import { softDelete } from "../../core/store/account.ts";
import { listDeliveries, retryDelivery } from "./deliveries.ts";
import { sendTest } from "./events.ts";
import {
  createWebhook,
  listWebhooks,
  newWebhook,
  toSubscription,
  updateWebhook,
  webhookById,
  webhookChanges,
} from "./webhooks.ts";

export function webhookRoutes(app: App, service: Service): void {
  app.get("/webhooks", (c) => c.json({ subscriptions: listWebhooks(c.var.account) }));

  app.post("/webhooks", async (c) => {
    const fields = await readBody(c, newWebhook);
    const { id, secret } = c.var.account.write((tx) => createWebhook(service, tx, fields));
    const subscription = toSubscription(webhookById(c.var.account, id));
    return c.json({ subscription, secret } satisfies WebhookCreated, 201);
  });

  app.patch("/webhooks/:id", async (c) => {
    const changes = await readBody(c, webhookChanges);
    const id = c.req.param("id");
    c.var.account.write((tx) => updateWebhook(service, tx, id, changes));
    return c.json({ subscription: toSubscription(webhookById(c.var.account, id)) });
  });

  app.delete("/webhooks/:id", (c) => {
    c.var.account.write((tx) => softDelete(tx, "webhooks", c.req.param("id")));
    return c.json({ ok: true });
  });

  app.get("/webhooks/:id/deliveries", (c) => {
    const { id } = webhookById(c.var.account, c.req.param("id"));
    return c.json({ deliveries: listDeliveries(c.var.account, id) });
  });

  app.post("/webhooks/:id/deliveries/:delivery/retry", (c) => {
    const { id, delivery } = c.req.param();
    c.var.account.write((tx) => retryDelivery(tx, id, delivery));
    return c.json({ ok: true });
  });

  app.post("/webhooks/:id/test", (c) => {
    const event_type = sendTest(c.var.account, c.req.param("id"));
    return c.json({ ok: true, event_type } satisfies TestQueued, 201);
  });
}
