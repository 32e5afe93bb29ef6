/** Webhooks to and from other programs, and the keys of assistants. Times are whole seconds since 1970. */
import type { INBOUND_WEBHOOK_ACTIONS } from "../events.ts";
import type { Reach } from "./calendar.ts";

export interface WebhookSubscription {
  id: string;
  name: string;
  url: string;
  description: string | null;
  /** Of `WEBHOOK_EVENTS`, or only "*" for all. */
  events: string[];
  is_active: boolean;
  /** At 20 it is paused. */
  consecutive_failures: number;
  last_delivered_at: number | null;
  /** The HTTP status of the last attempt. */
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
  /** What deliveries are signed with. It is told this once. */
  secret: string;
}

export interface WebhookDelivery {
  /** The same at every attempt; receivers get it as `X-HV-Delivery`. */
  id: string;
  /** "failed" between two attempts, "dead" after the last. */
  status: "pending" | "delivered" | "failed" | "dead";
  event_type: string;
  created_at: number;
  response_status: number | null;
  attempts: number;
  /** Its beginning, or what went wrong where there was no answer. */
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
  /** From the field of ours to the path in what is posted. */
  fields: Record<string, string>;
  /** Set at every post; what a path finds replaces it. */
  static: Record<string, Json>;
}

export interface InboundMapping {
  actions: MappingAction[];
}

export interface InboundWebhook {
  id: string;
  name: string;
  description: string | null;
  /** "native" for our own shape of posts, "mapped" for the sender's. */
  mapping_mode: "native" | "mapped";
  mapping_json: InboundMapping | null;
  is_active: boolean;
  has_signing_secret: boolean;
  /** At 50 it is paused. */
  consecutive_failures: number;
  last_received_at: number | null;
}

export interface NewInboundWebhook {
  name: string;
  description?: string | null;
  mapping_mode: "native" | "mapped";
  /** Of mapped ones only. */
  mapping?: InboundMapping;
  enable_signing?: boolean;
}

export interface InboundWebhookChanges {
  name?: string;
  description?: string | null;
  is_active?: boolean;
  mapping_mode?: "native" | "mapped";
  mapping?: InboundMapping;
  /** Addresses and CIDR ranges that may post; none is all. */
  allowed_ips?: string[];
}

export interface InboundWebhookCreated {
  webhook: InboundWebhook;
  /** With its token, which is told this once. */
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
}

export interface McpKey {
  id: string;
  name: string;
  /** Its first characters. */
  prefix: string;
  /** Of the assistant that got it by signing in. */
  client_id: string | null;
  created_at: number;
  last_used_at: number | null;
  revoked_at: number | null;
}

export interface McpKeyCreated {
  /** Told this once. */
  token: string;
  key: McpKey;
}

/** Where assistants connect, and from where they can. */
export interface McpEndpoint {
  url: string;
  reach: Reach;
}
