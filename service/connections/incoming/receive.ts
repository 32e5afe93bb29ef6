/**
 * Processes a post. Its actions and the workflows that it starts are one transaction, so all of them happen or nothing.
 */

import { createHash } from "node:crypto";
import { z } from "zod";
import type { InboundAction, InboundDelivery } from "../../../domain/api/connections.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { REFUSALS } from "../../../domain/errors.ts";
import { INBOUND_WEBHOOK_ACTIONS } from "../../../domain/events.ts";
import { foldText } from "../../../domain/text.ts";
import { evaluateMapping } from "../../../domain/workflows/mapping.ts";
import { check } from "../../core/http/read.ts";
import { emailOwner } from "../../core/mail/owner-mail.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import { type Account, type Actor, insert, type Tx, update } from "../../core/store/account.ts";
import { actingAs, causedBy } from "../../core/store/acting.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { secondsOf, timeAfter } from "../../core/store/times.ts";
import { startByWebhook } from "../../workflows/starting.ts";
import { addLeftoverNote, type EarlierRecords, runAction } from "./actions.ts";
import { fieldsOf, textOf } from "./fields.ts";
import type { PostContext } from "./lenient-actions.ts";
import { type Link, mappingOf } from "./links.ts";

const KEPT_MS = 30 * DAY_MS;
const MAX_FAILURES = 50;
const MAX_ROWS = 200;

export interface Post {
  bytes: Buffer;
  body: unknown;
  from: string;
  causes: string[];
}

type Entry = Pick<InboundDelivery, "status" | "error" | "actions">;

export function receive(account: Account, link: Link, post: Post): Entry {
  try {
    return account.write((tx) => {
      const steps = stepsOf(link, post.body);
      const eventKey = eventKeyOf(post.body, steps);
      const isKnown = wasProcessed(tx, link, post, eventKey);
      const actions = isKnown ? null : process(tx, link, steps, post);
      const entry: Entry = { status: isKnown ? "duplicate" : "processed", error: null, actions };
      return storeEntry(tx, link, post, entry, eventKey);
    });
  } catch (error) {
    return noteFailure(account, link, post, error);
  }
}

export function noteFailure(
  account: Account,
  link: Link,
  post: Omit<Post, "body" | "causes">,
  error: unknown,
): Entry {
  const isRefused = error instanceof Refusal && REFUSALS[error.code] < 500;
  if (!isRefused) console.error("[webhooks]", error);
  const entry: Entry = {
    status: isRefused ? "rejected" : "failed",
    error: isRefused ? error.message : "Something went wrong in Halvery. Send it again.",
    actions: null,
  };
  return account.write((tx) => storeEntry(tx, link, post, entry));
}

interface Step {
  event: InboundAction;
  data: object;
}

function process(
  given: Tx,
  link: Link,
  steps: Step[],
  { body, causes }: Post,
): InboundDelivery["actions"] {
  const { id, name, signing_secret } = link;
  const by: Actor = { kind: "webhook", id, name, ...(signing_secret && { isSigned: true }) };
  const tx = actingAs(causedBy(given, causes), by);
  const context: PostContext = { tx, leftovers: [] };
  let found: EarlierRecords = {};
  const actions = steps.map(({ event, data }, index) => {
    try {
      const fields = fieldsOf(data, link.mapping_mode === "native");
      const done = runAction(context, event, fields, found);
      found = { ...found, ...done.found };
      return { event, status: done.status, detail: done.detail };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      throw refuse(error.code, `Action ${index + 1}, ${event}: ${error.message}`);
    }
  });
  addLeftoverNote(context, found, name);
  startByWebhook(tx, { webhookId: id, contactId: found.contact_id ?? null, body });
  return actions;
}

const native = z.object({
  event: z.enum(INBOUND_WEBHOOK_ACTIONS, `has to be one of ${INBOUND_WEBHOOK_ACTIONS.join(", ")}`),
  data: z.record(z.string(), z.unknown()),
});
/** The format of Halvery's own outbound webhooks. */
const envelope = z.object({
  id: z.string(),
  type: z.string(),
  created_at: z.string(),
  data: z.record(z.string(), z.unknown()),
});

function stepsOf(link: Link, body: unknown): Step[] {
  if (link.mapping_mode === "mapped") {
    const actions = mappingOf(link)?.actions ?? [];
    return actions.map((action) => ({
      event: action.event,
      data: evaluateMapping(action, body, { filters: true }),
    }));
  }
  const posted = envelope.safeParse(body);
  return [posted.success ? copyOf(posted.data) : check(native, body, "INVALID_BODY")];
}

/** Copies only new contacts and companies from another account. */
function copyOf({ type, data }: z.output<typeof envelope>): Step {
  const { first_name, last_name, email, phone, name } = data;
  if (type === "contact.created") {
    return { event: "contact.find_or_create", data: { first_name, last_name, email, phone } };
  }
  if (type === "company.created") return { event: "company.find_or_create", data: { name } };
  throw refuse("INVALID_BODY", "Of another account, only new contacts and companies are copied.");
}

const hashOf = (bytes: Buffer | string) => createHash("sha256").update(bytes).digest("base64url");

/**
 * Recognizes a repeated post, also with another time in it. The sender's id isn't enough, because it may stand for an
 * event with many guests, such as a workshop.
 */
function eventKeyOf(body: unknown, steps: Step[]): string | null {
  const posted = envelope.safeParse(body);
  const id = posted.success ? posted.data.id : Object(body).event_id;
  if (typeof id !== "string" || !id) return null;
  const people = steps.flatMap(personIn);
  // A post without a person, such as a task, is repeated only if all values for its actions are the same.
  const compared = people.some(Boolean) ? people : steps;
  return `${id.slice(0, 200)} ${hashOf(JSON.stringify(compared))}`;
}

const PERSON = ["name", "first_name", "last_name", "email", "phone", "phone_secondary"];

function personIn({ data }: Step): string[] {
  const fields = fieldsOf(data, false);
  return PERSON.map((name) => foldText(textOf(fields[name]) ?? ""));
}

const wasProcessed = (tx: Tx, { id }: Link, { bytes }: Post, eventKey: string | null): boolean =>
  tx.get(
    `SELECT 1 FROM inbound_deliveries WHERE webhook_id = ? AND created_at > ? AND status = 'processed'
       AND (body_hash = ? OR event_key = ?) LIMIT 1`,
    id,
    timeAfter(tx.now, -DAY_MS),
    hashOf(bytes),
    eventKey,
  ) !== undefined;

function storeEntry(
  tx: Tx,
  link: Link,
  { bytes, from }: Omit<Post, "body" | "causes">,
  entry: Entry,
  event_key: string | null = null,
): Entry {
  const deleteBefore = timeAfter(tx.now, -KEPT_MS);
  tx.run(
    "DELETE FROM inbound_deliveries WHERE webhook_id = ? AND created_at < ?",
    link.id,
    deleteBefore,
  );
  insert(tx, "inbound_deliveries", {
    webhook_id: link.id,
    status: entry.status,
    source_ip: from || null,
    actions: entry.actions && JSON.stringify(entry.actions),
    error: entry.error,
    body_hash: hashOf(bytes),
    event_key,
  });
  const failures = countFailures(link, entry.status);
  const isTooMuch = failures >= MAX_FAILURES;
  update(tx, "inbound_webhooks", link.id, {
    last_received_at: tx.now,
    consecutive_failures: failures,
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
  return entry;
}

/** A rejected post is the sender's fault, so it doesn't count. */
function countFailures(
  { consecutive_failures: before }: Link,
  status: InboundDelivery["status"],
): number {
  if (status === "failed") return before + 1;
  return status === "processed" ? 0 : before;
}

interface Row extends Omit<InboundDelivery, "created_at" | "actions"> {
  created_at: string;
  actions: string | null;
}

export const listPosts = (db: Db, webhookId: string): InboundDelivery[] =>
  db
    .all<Row>(
      `SELECT id, status, created_at, source_ip, actions, error FROM inbound_deliveries
       WHERE webhook_id = ? ORDER BY created_at DESC, id DESC LIMIT ?`,
      webhookId,
      MAX_ROWS,
    )
    .map(({ created_at, actions, ...row }) => ({
      ...row,
      created_at: secondsOf(created_at) ?? 0,
      actions: actions === null ? null : JSON.parse(actions),
    }));
