/** Webhooks to and from other programs, and keys for assistants. Times are whole seconds since 1970. */
import type { INBOUND_WEBHOOK_ACTIONS } from "../events.ts";
import type { Reach } from "./calendar.ts";

export interface WebhookSubscription {
  id: string;
  name: string;
  url: string;
  description: string | null;
  /** Names from `WEBHOOK_EVENTS`, or only "*" for all events. */
  events: string[];
  is_active: boolean;
  /** The webhook is paused after 20 failures. */
  consecutive_failures: number;
  last_delivered_at: number | null;
  last_status: number | null;
}

export interface NewWebhook {
  name: string;
  url: string;
  events: string[];
  description?: string | null;
}

export type WebhookChanges = Partial<NewWebhook> & { is_active?: boolean };

export interface WebhookCreated {
  subscription: WebhookSubscription;
  /** The key that signs the deliveries. Only this reply contains it. */
  secret: string;
}

export interface WebhookDelivery {
  /** Stays the same at every attempt. Receivers get it as `X-HV-Delivery`. */
  id: string;
  /** "failed" means that it will be tried again, "dead" that it won't. */
  status: "pending" | "delivered" | "failed" | "dead";
  event_type: string;
  created_at: number;
  response_status: number | null;
  attempts: number;
  /** The start of the response, or the error when there was none. */
  response_body: string | null;
}

export interface TestQueued {
  ok: true;
  event_type: string;
}

export type InboundAction = (typeof INBOUND_WEBHOOK_ACTIONS)[number];

export type Json = string | number | boolean | null | Json[] | { [name: string]: Json };

export interface MappingAction {
  event: InboundAction;
  /** Maps a field of the record to a path in the posted data. */
  fields: Record<string, string>;
  /** Fixed values. A value found by `fields` replaces them. */
  static: Record<string, Json>;
}

export interface InboundMapping {
  actions: MappingAction[];
}

export interface InboundWebhook {
  id: string;
  name: string;
  description: string | null;
  /** "native" for data in Halvery's own format, "mapped" for the format of the sender. */
  mapping_mode: "native" | "mapped";
  mapping_json: InboundMapping | null;
  is_active: boolean;
  has_signing_secret: boolean;
  /** The webhook is paused after 50 failures. */
  consecutive_failures: number;
  last_received_at: number | null;
}

export interface NewInboundWebhook {
  name: string;
  description?: string | null;
  mapping_mode: "native" | "mapped";
  /** Only for "mapped". */
  mapping?: InboundMapping;
  enable_signing?: boolean;
}

export interface InboundWebhookChanges {
  name?: string;
  description?: string | null;
  is_active?: boolean;
  mapping_mode?: "native" | "mapped";
  mapping?: InboundMapping;
  /** Addresses and CIDR ranges that may post. If the list is empty, every address may. */
  allowed_ips?: string[];
}

export interface InboundWebhookCreated {
  webhook: InboundWebhook;
  /** Contains the secret token. Only this reply contains it. */
  url: string;
  signing_secret: string | null;
}

export interface TokenRotated {
  ok: true;
  url: string;
  warning: string;
}

export interface SecretRotated {
  ok: true;
  signing_secret: string;
  warning: string;
}

export interface InboundDelivery {
  id: string;
  status: "processed" | "duplicate" | "rejected" | "failed";
  created_at: number;
  source_ip: string | null;
  actions: { event: string; status: string; detail?: string | null }[] | null;
  error: string | null;
  /** Whether `inboundWebhooks.deliveryBody` returns what was sent. Missing from older services. */
  has_body?: boolean;
}

/** What was sent, if the post wasn't taken: as JSON, or as it came if it couldn't be read. */
export interface InboundBody {
  body: string;
}

export interface McpKey {
  id: string;
  name: string;
  /** The first characters of the key. */
  prefix: string;
  /** The assistant that got the key when the user signed in there. */
  client_id: string | null;
  created_at: number;
  last_used_at: number | null;
  revoked_at: number | null;
}

export interface McpKeyCreated {
  /** The whole key. Only this reply contains it. */
  token: string;
  key: McpKey;
}

export interface McpEndpoint {
  url: string;
  reach: Reach;
}
