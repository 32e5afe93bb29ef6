/** The log of an inbound webhook: its posts of the last 30 days, and what was sent with those that weren't taken. */
import { createHash } from "node:crypto";
import type { InboundDelivery } from "../../../domain/api/connections.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { emailOwner } from "../../core/mail/owner-mail.ts";
import { refuse } from "../../core/refusal.ts";
import { type Account, insert, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { secondsOf, timeAfter } from "../../core/store/times.ts";
import type { Link } from "./links.ts";

const KEPT_MS = 30 * DAY_MS;
export const MAX_FAILURES = 50;
const MAX_ROWS = 200;

export interface ReceivedPost {
  bytes: Buffer;
  from: string;
}

export type Entry = Pick<InboundDelivery, "status" | "error" | "actions">;

interface LoggedEntry extends Entry {
  event_key?: string | null;
  /** What was sent, if it wasn't taken. */
  body?: string;
}

export const hashOf = (bytes: Buffer | string): string =>
  createHash("sha256").update(bytes).digest("base64url");

export function logPost(
  tx: Tx,
  link: Link,
  { bytes, from }: ReceivedPost,
  { status, error, actions, event_key, body }: LoggedEntry,
): void {
  const deleteBefore = timeAfter(tx.now, -KEPT_MS);
  tx.run(
    "DELETE FROM inbound_deliveries WHERE webhook_id = ? AND created_at < ?",
    link.id,
    deleteBefore,
  );
  insert(tx, "inbound_deliveries", {
    webhook_id: link.id,
    status,
    source_ip: from || null,
    actions: actions && JSON.stringify(actions),
    error,
    body_hash: hashOf(bytes),
    event_key,
    body,
  });
  if (body !== undefined) deleteOldBodies(tx, link.id);
  const failures = countFailures(link, status);
  const isTooMuch = failures >= MAX_FAILURES;
  update(tx, "inbound_webhooks", link.id, {
    last_received_at: tx.now,
    consecutive_failures: failures,
    turned_away: body === undefined ? 0 : link.turned_away + 1,
    ...(isTooMuch && { is_active: 0 }),
  });
  if (isTooMuch) {
    emailOwner(tx, {
      subject: `The inbound webhook “${link.name}” is paused`,
      text: [
        `${MAX_FAILURES} posts in a row failed, so Halvery takes no more of them.`,
        "Resume it in Settings, Connections. Most senders then send again what was missed.",
      ],
    });
  }
}

/** A rejected post is the sender's fault, so it doesn't count. */
function countFailures(
  { consecutive_failures: before }: Link,
  status: InboundDelivery["status"],
): number {
  if (status === "failed") return before + 1;
  return status === "processed" ? 0 : before;
}

/** For each webhook. Enough for hundreds of leads. */
const MAX_KEPT_BYTES = 2_000_000;
/** Is added for each post, so that tiny ones are limited, too. */
const BYTES_PER_POST = 1_000;

function deleteOldBodies(tx: Tx, webhookId: string): void {
  tx.run(
    `UPDATE inbound_deliveries SET body = NULL WHERE id IN (
       SELECT id FROM (
         SELECT id, sum(octet_length(body) + ${BYTES_PER_POST}) OVER (ORDER BY created_at DESC, id DESC) AS size
         FROM inbound_deliveries WHERE webhook_id = ? AND body IS NOT NULL)
       WHERE size > ${MAX_KEPT_BYTES})`,
    webhookId,
  );
}

/**
 * Logs a post with a wrong signature or from a wrong address, without what was sent. Strangers can send any number of
 * these, so those that follow each other share one row.
 */
export function logStranger(
  account: Account,
  link: Link,
  { bytes, from }: ReceivedPost,
  error: string,
): Entry {
  const entry: Entry = { status: "rejected", error, actions: null };
  account.write((tx) => {
    tx.run(
      `DELETE FROM inbound_deliveries WHERE status = 'rejected' AND body IS NULL AND id = (
         SELECT id FROM inbound_deliveries WHERE webhook_id = ? ORDER BY created_at DESC, id DESC LIMIT 1)`,
      link.id,
    );
    update(tx, "inbound_webhooks", link.id, { last_received_at: tx.now });
    insert(tx, "inbound_deliveries", {
      webhook_id: link.id,
      status: entry.status,
      source_ip: from || null,
      error,
      body_hash: hashOf(bytes),
    });
  });
  return entry;
}

interface Row extends Omit<InboundDelivery, "created_at" | "actions" | "has_body"> {
  created_at: string;
  actions: string | null;
  has_body: number;
}

export const listPosts = (db: Db, webhookId: string): InboundDelivery[] =>
  db
    .all<Row>(
      `SELECT id, status, created_at, source_ip, actions, error, body IS NOT NULL AS has_body FROM inbound_deliveries
       WHERE webhook_id = ? ORDER BY created_at DESC, id DESC LIMIT ?`,
      webhookId,
      MAX_ROWS,
    )
    .map(({ created_at, actions, has_body, ...row }) => ({
      ...row,
      has_body: has_body === 1,
      created_at: secondsOf(created_at) ?? 0,
      actions: actions === null ? null : JSON.parse(actions),
    }));

export function bodyOf(db: Db, webhookId: string, id: string): string {
  const post = db.get<{ body: string | null }>(
    "SELECT body FROM inbound_deliveries WHERE webhook_id = ? AND id = ?",
    webhookId,
    id,
  );
  if (typeof post?.body === "string") return post.body;
  throw refuse("NOT_FOUND", "What was sent is no longer kept.");
}
