/** Webhooks to and from other programs, and the keys by which assistants access the account. */
import type {
  InboundDelivery,
  InboundWebhook,
  InboundWebhookChanges,
  InboundWebhookCreated,
  McpEndpoint,
  McpKey,
  McpKeyCreated,
  NewInboundWebhook,
  NewWebhook,
  SecretRotated,
  TestQueued,
  TokenRotated,
  WebhookChanges,
  WebhookCreated,
  WebhookDelivery,
  WebhookSubscription,
} from "../../domain/api/connections.ts";
import type { Change } from "../../domain/changes.ts";
import { forward, group } from "../operation.ts";

type Done = { ok: true };

export const webhooks = group("webhooks", {
  list: forward<() => WebhookSubscription[]>("GET /webhooks", "subscriptions"),
  create: forward<(webhook: NewWebhook) => WebhookCreated>("POST /webhooks"),
  update:
    forward<(id: string, changes: WebhookChanges) => { subscription: WebhookSubscription }>(
      "PATCH /webhooks/:id",
    ),
  /** Also deletes deliveries that are still waiting. */
  delete: forward<(id: string) => Done>("DELETE /webhooks/:id"),
  /** Newest first. */
  deliveries: forward<(id: string) => WebhookDelivery[]>(
    "GET /webhooks/:id/deliveries",
    "deliveries",
  ),
  retryDelivery: forward<(id: string, deliveryId: string) => Done>(
    "POST /webhooks/:id/deliveries/:delivery/retry",
  ),
  test: forward<(id: string) => TestQueued>("POST /webhooks/:id/test"),
});

export const inboundWebhooks = group("inbound-webhooks", {
  list: forward<() => InboundWebhook[]>("GET /inbound-webhooks", "webhooks"),
  create: forward<(webhook: NewInboundWebhook) => InboundWebhookCreated>("POST /inbound-webhooks"),
  update: forward<
    (id: string, changes: Change<InboundWebhookChanges>) => { webhook: InboundWebhook }
  >("PATCH /inbound-webhooks/:id"),
  delete: forward<(id: string) => Done>("DELETE /inbound-webhooks/:id"),
  /** Newest first. */
  deliveries: forward<(id: string) => InboundDelivery[]>(
    "GET /inbound-webhooks/:id/deliveries",
    "deliveries",
  ),
  deliveryBody: forward<(id: string, deliveryId: string) => string>(
    "GET /inbound-webhooks/:id/deliveries/:delivery",
    "body",
  ),
  /** The former link stops working. */
  rotateToken: forward<(id: string) => TokenRotated>("POST /inbound-webhooks/:id/rotate-token", {
    channel: "inbound-webhooks:rotate-token",
  }),
  rotateSecret: forward<(id: string, options?: object) => SecretRotated>(
    "POST /inbound-webhooks/:id/rotate-secret",
    {
      channel: "inbound-webhooks:rotate-secret",
      fill: (id, options) => [id, options ?? {}],
    },
  ),
});

export const mcpKeys = group("mcp-keys", {
  endpoint: forward<() => McpEndpoint>("GET /mcp-keys/endpoint"),
  /** Includes revoked keys. */
  list: forward<() => McpKey[]>("GET /mcp-keys", "keys"),
  create: forward<(name?: string) => McpKeyCreated>("POST /mcp-keys {name}", {
    fill: (name) => [name || "MCP Key"],
  }),
  revoke: forward<(id: string) => Done>("DELETE /mcp-keys/:id"),
});
