/** Automations and connections to other programs. */
import { group, later } from "../operation.ts";

export const workflows = group("workflows", {
  getSendCaps: later(),
  setSendCaps: later(),
  getSendWindow: later(),
  setSendWindow: later(),
  list: later(),
  get: later(),
  create: later(),
  update: later(),
  delete: later(),
  runs: later(),
  run: later(),
  previewSchedule: later({ channel: "workflows:preview-schedule" }),
});

export const webhooks = group("webhooks", {
  list: later(),
  create: later(),
  update: later(),
  delete: later(),
  deliveries: later(),
  retryDelivery: later(),
  test: later(),
});

export const inboundWebhooks = group("inbound-webhooks", {
  list: later(),
  create: later(),
  update: later(),
  delete: later(),
  deliveries: later(),
  rotateToken: later({ channel: "inbound-webhooks:rotate-token" }),
  rotateSecret: later({
    channel: "inbound-webhooks:rotate-secret",
    fill: (id, options) => [id, options ?? {}],
  }),
});

export const mcpKeys = group("mcp-keys", {
  list: later(),
  create: later(),
  revoke: later(),
});
