/**
 * Processes a post. Its actions and the workflows that it starts are one transaction, so all of them happen or nothing.
 */

import { z } from "zod";
import type { InboundAction, InboundDelivery } from "../../../domain/api/connections.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { REFUSALS } from "../../../domain/errors.ts";
import { INBOUND_WEBHOOK_ACTIONS } from "../../../domain/events.ts";
import { foldText } from "../../../domain/text.ts";
import { evaluateMapping } from "../../../domain/workflows/mapping.ts";
import { check } from "../../core/http/read.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Account, Actor, Tx } from "../../core/store/account.ts";
import { actingAs, causedBy } from "../../core/store/acting.ts";
import { timeAfter } from "../../core/store/times.ts";
import { startByWebhook } from "../../workflows/starting.ts";
import { addLeftoverNote, type EarlierRecords, runAction } from "./actions.ts";
import { fieldsOf, textOf } from "./fields.ts";
import type { PostContext } from "./lenient-actions.ts";
import { type Link, mappingOf } from "./links.ts";
import { type Entry, hashOf, logPost, type ReceivedPost } from "./log.ts";
import { keepRenamedFields } from "./renamed-fields.ts";

export interface Post extends ReceivedPost {
  body: unknown;
  causes: string[];
}

export function receive(account: Account, link: Link, post: Post): Entry {
  try {
    return account.write((tx) => {
      const steps = stepsOf(link, post.body);
      const eventKey = eventKeyOf(post.body, steps);
      const isKnown = wasProcessed(tx, link, post, eventKey);
      const actions = isKnown ? null : process(tx, link, steps, post);
      const entry: Entry = { status: isKnown ? "duplicate" : "processed", error: null, actions };
      logPost(tx, link, post, { ...entry, event_key: eventKey });
      return entry;
    });
  } catch (error) {
    return logFailure(account, link, post, error, JSON.stringify(post.body));
  }
}

/** Keeps what was sent, so that the user can still add the lead. */
export function logFailure(
  account: Account,
  link: Link,
  post: ReceivedPost,
  error: unknown,
  body: string,
): Entry {
  const isRefused = error instanceof Refusal && REFUSALS[error.code] < 500;
  if (!isRefused) console.error("[webhooks]", error);
  const entry: Entry = {
    status: isRefused ? "rejected" : "failed",
    error: isRefused ? error.message : "Something went wrong in Halvery. Send it again.",
    actions: null,
  };
  account.write((tx) => logPost(tx, link, post, { ...entry, body }));
  return entry;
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
  const mappings = link.mapping_mode === "mapped" ? mappingOf(link)?.actions : undefined;
  let found: EarlierRecords = {};
  const actions = steps.map(({ event, data }, index) => {
    try {
      const fields = fieldsOf(data, link.mapping_mode === "native");
      const done = runAction(context, event, fields, found);
      found = { ...found, ...done.found };
      const mapping = mappings?.[index];
      const isNewContact = done.status === "created" && done.found?.last === "contact";
      if (mapping && isNewContact) keepRenamedFields(context, mapping, body);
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
