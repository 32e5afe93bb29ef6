/** The endpoints of inbound webhooks. */
import { z } from "zod";
import type {
  InboundBody,
  InboundWebhookCreated,
  SecretRotated,
  TokenRotated,
} from "../../../domain/api/connections.ts";
import type { App } from "../../core/area.ts";
import { readBody } from "../../core/http/read.ts";
import { withBefore } from "../../core/records/changes.ts";
import type { Service } from "../../core/service.ts";
import { softDelete } from "../../core/store/account.ts";
import {
  createLink,
  linkById,
  linkChanges,
  listLinks,
  newLink,
  renewAddress,
  renewSecret,
  toInboundWebhook,
  updateLink,
} from "./links.ts";
import { bodyOf, listPosts } from "./log.ts";

const PATH = "/inbound-webhooks";

export function linkRoutes(app: App, service: Service): void {
  app.get(PATH, (c) => c.json({ webhooks: listLinks(c.var.account) }));

  app.post(PATH, async (c) => {
    const fields = await readBody(c, newLink);
    const { id, ...secrets } = c.var.account.write((tx) => createLink(service, tx, fields));
    const webhook = toInboundWebhook(linkById(c.var.account, id));
    return c.json({ webhook, ...secrets } satisfies InboundWebhookCreated, 201);
  });

  app.patch(`${PATH}/:id`, async (c) => {
    const changes = await readBody(c, withBefore(linkChanges));
    const id = c.req.param("id");
    c.var.account.write((tx) => updateLink(tx, id, changes));
    return c.json({ webhook: toInboundWebhook(linkById(c.var.account, id)) });
  });

  app.delete(`${PATH}/:id`, (c) => {
    c.var.account.write((tx) => softDelete(tx, "inbound_webhooks", c.req.param("id")));
    return c.json({ ok: true });
  });

  app.get(`${PATH}/:id/deliveries`, (c) => {
    const { id } = linkById(c.var.account, c.req.param("id"));
    return c.json({ deliveries: listPosts(c.var.account, id) });
  });

  app.get(`${PATH}/:id/deliveries/:delivery`, (c) => {
    const { id } = linkById(c.var.account, c.req.param("id"));
    const body = bodyOf(c.var.account, id, c.req.param("delivery"));
    return c.json({ body } satisfies InboundBody);
  });

  app.post(`${PATH}/:id/rotate-token`, (c) => {
    const url = c.var.account.write((tx) => renewAddress(service, tx, c.req.param("id")));
    const warning = "The link used so far has ended. Give the new one to whoever posts.";
    return c.json({ ok: true, url, warning } satisfies TokenRotated);
  });

  app.post(`${PATH}/:id/rotate-secret`, async (c) => {
    await readBody(c, z.object({}));
    const signing_secret = c.var.account.write((tx) => renewSecret(service, tx, c.req.param("id")));
    const warning = "Posts signed with the former secret are refused from now on.";
    return c.json({ ok: true, signing_secret, warning } satisfies SecretRotated);
  });
}
