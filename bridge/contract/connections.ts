/** Webhooks to and from other programs, and the keys with which assistants reach the account. */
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
import { group, passed } from "../operation.ts";

type Done = { ok: true };

export const webhooks = group("webhooks", {
  list: passed<() => WebhookSubscription[]>("GET /webhooks", "subscriptions"),
  create: passed<(webhook: NewWebhook) => WebhookCreated>("POST /webhooks"),
  update:
    passed<(id: string, changes: WebhookChanges) => { subscription: WebhookSubscription }>(
      "PATCH /webhooks/:id",
    ),
  /** What is still to be delivered goes with it. */
  delete: passed<(id: string) => Done>("DELETE /webhooks/:id"),
  /** The last one first. */
  deliveries: passed<(id: string) => WebhookDelivery[]>(
    "GET /webhooks/:id/deliveries",
    "deliveries",
  ),
  retryDelivery: passed<(id: string, deliveryId: string) => Done>(
    "POST /webhooks/:id/deliveries/:delivery/retry",
  ),
  test: passed<(id: string) => TestQueued>("POST /webhooks/:id/test"),
});

export const inboundWebhooks = group("inbound-webhooks", {
  list: passed<() => InboundWebhook[]>("GET /inbound-webhooks", "webhooks"),
  create: passed<(webhook: NewInboundWebhook) => InboundWebhookCreated>("POST /inbound-webhooks"),
  update: passed<
    (id: string, changes: Change<InboundWebhookChanges>) => { webhook: InboundWebhook }
  >("PATCH /inbound-webhooks/:id"),
  delete: passed<(id: string) => Done>("DELETE /inbound-webhooks/:id"),
  /** The last one first. */
  deliveries: passed<(id: string) => InboundDelivery[]>(
    "GET /inbound-webhooks/:id/deliveries",
    "deliveries",
  ),
  /** The link used so far ends at once. */
  rotateToken: passed<(id: string) => TokenRotated>("POST /inbound-webhooks/:id/rotate-token", {
    channel: "inbound-webhooks:rotate-token",
  }),
  rotateSecret: passed<(id: string, options?: object) => SecretRotated>(
    "POST /inbound-webhooks/:id/rotate-secret",
    {
      channel: "inbound-webhooks:rotate-secret",
      fill: (id, options) => [id, options ?? {}],
    },
  ),
});

export const mcpKeys = group("mcp-keys", {
  endpoint: passed<() => McpEndpoint>("GET /mcp-keys/endpoint"),
  /** Revoked ones included. */
  list: passed<() => McpKey[]>("GET /mcp-keys", "keys"),
  create: passed<(name?: string) => McpKeyCreated>("POST /mcp-keys {name}", {
    fill: (name) => [name || "MCP Key"],
  }),
  /** Whoever uses it is refused at once. */
  revoke: passed<(id: string) => Done>("DELETE /mcp-keys/:id"),
});
