/**
 * Posts events to webhooks. Each post is stored first, keeps its id and content, and is repeated until the receiver
 * takes it or the last delay is over.
 */

import type { WebhookDelivery } from "../../../domain/api/connections.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import type { JobHandler } from "../../core/jobs/jobs.ts";
import { schedule } from "../../core/jobs/jobs.ts";
import { emailOwner } from "../../core/mail/owner-mail.ts";
import { type Answer, RETRY_DELAYS_MS, sendWebhook } from "../../core/providers/webhooks.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import { insert, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { secondsOf, timeAfter } from "../../core/store/times.ts";
import type { Webhook } from "./webhooks.ts";

const MAX_FAILURES = 20;
const KEPT_MS = 30 * 24 * 60 * MINUTE_MS;
const MAX_ROWS = 200;
const LANES = 3;

interface Delivery {
  id: string;
  subscription_id: string;
  event_type: string;
  body: string;
  causes: string;
  status: WebhookDelivery["status"];
  attempts: number;
  round: number;
  response_status: number | null;
  response_body: string | null;
  created_at: string;
}

interface NewDelivery {
  event_type: string;
  body: string;
  causes: string[];
}

export function deliver(
  tx: Tx,
  { id: subscription_id, is_active }: Pick<Webhook, "id" | "is_active">,
  { causes, ...delivery }: NewDelivery,
): void {
  const deleteBefore = timeAfter(tx.now, -KEPT_MS);
  tx.run(
    "DELETE FROM webhook_deliveries WHERE subscription_id = ? AND created_at < ?",
    subscription_id,
    deleteBefore,
  );
  const fields = { ...delivery, subscription_id, causes: JSON.stringify(causes) };
  const id = insert(tx, "webhook_deliveries", fields);
  if (is_active) send(tx, { id, subscription_id });
}

function send(
  tx: Tx,
  { id, subscription_id }: Pick<Delivery, "id" | "subscription_id">,
  dueAt: string | number = tx.now,
): void {
  // Posts to one receiver are sent in order. There are few lanes, so that receivers that don't answer can't take the
  // time of texts and emails.
  const lane = `webhooks ${Number.parseInt(subscription_id.slice(-4), 16) % LANES}`;
  schedule(tx, { kind: "connections.deliver", key: id, dueAt, payload: { id }, lane });
}

/**
 * Sends what has waited during a pause. If Halvery has paused the webhook, this is everything that the receiver has
 * missed.
 */
export function sendWaiting(tx: Tx, { id, is_held }: Pick<Webhook, "id" | "is_held">): void {
  if (is_held) {
    tx.run(
      `UPDATE webhook_deliveries SET status = 'pending', round = 0
       WHERE subscription_id = ? AND status <> 'delivered'`,
      id,
    );
  }
  const waiting = tx.all<Pick<Delivery, "id" | "subscription_id">>(
    `SELECT id, subscription_id FROM webhook_deliveries
     WHERE subscription_id = ? AND status IN ('pending', 'failed')
     ORDER BY created_at, id`,
    id,
  );
  for (const delivery of waiting) send(tx, delivery);
}

export const deliverJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id } }) {
    const delivery = findDelivery(account, id);
    const webhook = delivery && findWebhook(account, delivery.subscription_id);
    if (!webhook?.is_active || delivery?.status === "delivered") return;
    const { body, event_type, causes } = delivery as Delivery;
    const answer = await sendWebhook(service, {
      url: webhook.url,
      body,
      headers: { "X-HV-Event": event_type, "X-HV-Delivery": id },
      secret: service.secrets.open(webhook.secret, account.id),
      causes: JSON.parse(causes),
    }).catch((error: unknown) => {
      if (error instanceof Refusal) return { status: null, reply: error.message };
      throw error;
    });
    return (tx) => storeAnswer(tx, id, answer);
  },
};

function storeAnswer(tx: Tx, id: string, answer: Answer | { status: null; reply: string }): void {
  const delivery = findDelivery(tx, id);
  const webhook = delivery && findWebhook(tx, delivery.subscription_id);
  // The webhook was deleted meanwhile.
  if (!webhook) return;
  const { status, reply } = answer;
  const isTaken = status !== null && status >= 200 && status < 300;
  const wait = RETRY_DELAYS_MS[delivery.round];
  update(tx, "webhook_deliveries", id, {
    status: isTaken ? "delivered" : wait === undefined ? "dead" : "failed",
    attempts: delivery.attempts + 1,
    round: delivery.round + 1,
    response_status: status,
    response_body: reply || null,
    ...(isTaken && { body: "" }),
  });
  // A delivery counts once, however often it fails.
  const failures = isTaken ? 0 : webhook.consecutive_failures + Number(delivery.round === 0);
  update(tx, "webhooks", webhook.id, {
    consecutive_failures: failures,
    ...(isTaken && { last_delivered_at: tx.now }),
    last_status: status,
  });
  if (failures >= MAX_FAILURES && webhook.is_active && hasGivenUp(tx, webhook)) {
    pauseWebhook(tx, webhook, failures);
  }
  if (!isTaken && wait !== undefined) send(tx, delivery, wait);
}

/**
 * Returns whether a delivery has failed for good. Twenty events may fail within a minute, while the receiver is only
 * restarted.
 */
const hasGivenUp = (tx: Tx, { id, last_delivered_at }: Webhook): boolean =>
  tx.get(
    `SELECT 1 FROM webhook_deliveries
     WHERE subscription_id = ? AND status = 'dead' AND updated_at > ? LIMIT 1`,
    id,
    last_delivered_at ?? "",
  ) !== undefined;

function pauseWebhook(tx: Tx, { id, name, url }: Webhook, failures: number): void {
  update(tx, "webhooks", id, { is_active: 0, is_held: 1 });
  emailOwner(tx, {
    subject: `The webhook “${name}” is paused`,
    text: [
      `${url} hasn't taken anything for more than half a day: ${failures} deliveries in a row failed.`,
      "Mend it, then resume the webhook in Settings, Connections. It gets all that it has missed in the last 30 days.",
    ],
  });
}

/** Starts again with the first delay. */
export function retryDelivery(tx: Tx, webhookId: string, id: string): void {
  const delivery = findDelivery(tx, id);
  if (delivery?.subscription_id !== webhookId) {
    throw refuse("NOT_FOUND", "This delivery is no longer there.");
  }
  if (!findWebhook(tx, webhookId)?.is_active) {
    throw refuse("CONFLICT", "This webhook is paused. Resume it first.");
  }
  if (delivery.status === "delivered") throw refuse("CONFLICT", "This was delivered already.");
  update(tx, "webhook_deliveries", id, { status: "pending", round: 0 });
  send(tx, delivery);
}

export const listDeliveries = (db: Db, webhookId: string): WebhookDelivery[] =>
  db
    .all<Delivery>(
      `SELECT * FROM webhook_deliveries WHERE subscription_id = ?
       ORDER BY created_at DESC, id DESC LIMIT ?`,
      webhookId,
      MAX_ROWS,
    )
    .map(({ id, status, event_type, created_at, response_status, attempts, response_body }) => ({
      id,
      status,
      event_type,
      created_at: secondsOf(created_at) ?? 0,
      response_status,
      attempts,
      response_body,
    }));

const findDelivery = (db: Db, id: string): Delivery | undefined =>
  db.get("SELECT * FROM webhook_deliveries WHERE id = ? AND deleted_at IS NULL", id);
const findWebhook = (db: Db, id: string): Webhook | undefined =>
  db.get("SELECT * FROM webhooks WHERE id = ? AND deleted_at IS NULL", id);
