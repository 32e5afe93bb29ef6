/** Outbound webhooks: addresses to which the account's events are sent. */
import { randomBytes } from "node:crypto";
import { z } from "zod";
import type { WebhookSubscription } from "../../../domain/api/connections.ts";
import { type RecordEvent, WEBHOOK_EVENTS } from "../../../domain/events.ts";
import { line, name, text } from "../../core/http/read.ts";
import { emailOwner } from "../../core/mail/owner-mail.ts";
import { assertUrlAllowed } from "../../core/providers/webhooks.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { insert, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { secondsOf } from "../../core/store/times.ts";
import { sendWaiting } from "./deliveries.ts";

const MAX_WEBHOOKS = 20;
const EVERYTHING = "*";

const events = z
  .array(z.enum([EVERYTHING, ...WEBHOOK_EVENTS], "is no event that there is"))
  .min(1, "are missing: pick at least one")
  .transform((names) => (names.includes(EVERYTHING) ? [EVERYTHING] : [...new Set(names)]));

export const newWebhook = z.object({ name: name(), url: text(2_000), events, description: line() });
export const webhookChanges = newWebhook.partial().extend({ is_active: z.boolean().optional() });

export interface Webhook {
  id: string;
  name: string;
  url: string;
  description: string | null;
  events: string;
  secret: Uint8Array;
  is_active: number;
  /** Halvery has paused the webhook, which gets what it misses once it is resumed. */
  is_held: number;
  consecutive_failures: number;
  last_delivered_at: string | null;
  last_status: number | null;
}

const LIVING = "FROM webhooks WHERE deleted_at IS NULL";

export const listWebhooks = (db: Db): WebhookSubscription[] =>
  db.all<Webhook>(`SELECT * ${LIVING} ORDER BY created_at DESC, id DESC`).map(toSubscription);

export function webhookById(db: Db, id: string): Webhook {
  const webhook = db.get<Webhook>(`SELECT * ${LIVING} AND id = ?`, id);
  if (!webhook) throw refuse("NOT_FOUND", "This webhook is no longer there.");
  return webhook;
}

/** Returns the webhooks for an event. This runs for every event. */
export const webhooksFor = (db: Db, event: RecordEvent): Webhook[] =>
  db.all(
    `SELECT * ${LIVING} AND (is_active = 1 OR is_held = 1)
       AND EXISTS (SELECT 1 FROM json_each(events) WHERE value IN (?, ?))`,
    EVERYTHING,
    event,
  );

export const toSubscription = (webhook: Webhook): WebhookSubscription => ({
  id: webhook.id,
  name: webhook.name,
  url: webhook.url,
  description: webhook.description,
  events: JSON.parse(webhook.events),
  is_active: webhook.is_active === 1,
  consecutive_failures: webhook.consecutive_failures,
  last_delivered_at: secondsOf(webhook.last_delivered_at),
  last_status: webhook.last_status,
});

/** Returns the id, and the secret, which is never shown again. */
export function createWebhook(
  service: Service,
  tx: Tx,
  fields: z.output<typeof newWebhook>,
): { id: string; secret: string } {
  const { count } = tx.get<{ count: number }>(`SELECT count(*) AS count ${LIVING}`) ?? {};
  if ((count ?? 0) >= MAX_WEBHOOKS) {
    throw refuse(
      "CONFLICT",
      `An account can have ${MAX_WEBHOOKS} outbound webhooks. Delete one first.`,
    );
  }
  const url = assertUrlAllowed(service, fields.url).href;
  const secret = `whsec_${randomBytes(24).toString("base64url")}`;
  const id = insert(tx, "webhooks", {
    ...fields,
    url,
    events: JSON.stringify(fields.events),
    secret: service.secrets.seal(secret, tx.userId),
  });
  warnOwner(tx, fields.name, url);
  return { id, secret };
}

export function updateWebhook(
  service: Service,
  tx: Tx,
  id: string,
  { is_active, events, url: wanted, ...words }: z.output<typeof webhookChanges>,
): void {
  const before = webhookById(tx, id);
  const url = wanted === undefined ? before.url : assertUrlAllowed(service, wanted).href;
  update(tx, "webhooks", id, {
    ...words,
    url,
    ...(events && { events: JSON.stringify(events) }),
    ...(is_active !== undefined && {
      is_active: Number(is_active),
      is_held: 0,
      consecutive_failures: 0,
    }),
  });
  if (url !== before.url) warnOwner(tx, words.name ?? before.name, url);
  if (is_active && !before.is_active) sendWaiting(tx, before);
}

/** Warns the owner, because an intruder could send all records to another address. */
const warnOwner = (tx: Tx, name: string, url: string): void =>
  emailOwner(tx, {
    subject: "Your records are sent to a new address",
    text: [
      `From now on Halvery tells ${url} what happens in your account. The webhook is called “${name}”.`,
      "If that wasn't you, delete it in Settings, Connections, and change your password.",
    ],
  });
