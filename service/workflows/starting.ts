/** Starts workflows by events, webhooks and "Run now". `schedule.ts` starts the scheduled ones. */
import { setTimeout as pause } from "node:timers/promises";
import type { RunOutcome, RunSubject } from "../../domain/api/workflows.ts";
import { type RecordEvent, WORKFLOW_TRIGGER_EVENTS } from "../../domain/events.ts";
import { contactById } from "../contacts/contacts.ts";
import { causesBy, type EventOf, listen } from "../core/jobs/events.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account, Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { countForHour } from "../sending/gate.ts";
import { isMessage } from "./causes.ts";
import { startsWorkflows, workflowById, workflowsStartedBy } from "./rows.ts";
import { beginRun, findRun } from "./runs.ts";

export const onTriggerEvent = listen(WORKFLOW_TRIGGER_EVENTS, (tx, event) => startAll(tx, event), {
  wants: ({ name }, db) => startsWorkflows(db, name),
  cutOff: (tx, event) => startAll(tx, event, CHAIN_TOO_LONG),
});

const CHAIN_TOO_LONG =
  "It would have been the next in a chain of workflows that start each other. Halvery stops these after five.";

function startAll(tx: Tx, event: EventOf<RecordEvent>, stopped?: string): void {
  if (event.name === "email.received" && wasReceivedBefore(tx, event.entity_id)) return;
  const { name: triggered_by, payload } = event;
  const about = subjectOf(event);
  const at = timeOf(event);
  const start = { triggered_by, payload, about, causes: causesBy(event), at, stopped };
  for (const workflow of workflowsStartedBy(tx, triggered_by)) beginRun(tx, workflow, start);
}

interface Times {
  received_at?: string;
  sent_at?: string | null;
  started_at?: string;
}

/** Returns when the message was sent. It may have waited for weeks until the program was opened. */
function timeOf({ name, payload, created_at }: EventOf<RecordEvent>): string {
  if (!isMessage(name)) return created_at;
  const { received_at, sent_at, started_at } = payload as Times;
  const time = received_at ?? sent_at ?? started_at ?? created_at;
  // The sender can put any date on an email, also a future one.
  return time < created_at ? time : created_at;
}

/** An email to several mailboxes of the account is answered only once. */
const wasReceivedBefore = (db: Db, id: string): boolean =>
  db.get(
    `SELECT 1 FROM email_messages m JOIN email_messages first ON first.header_id = m.header_id
     WHERE m.id = ? AND first.rowid < m.rowid AND first.direction = 'inbound' AND first.arrived_at IS NOT NULL`,
    id,
  ) !== undefined;

function subjectOf({ name, entity_type: type, entity_id: id, payload }: EventOf<RecordEvent>) {
  if (name.endsWith(".deleted")) return null;
  if (!isMessage(name)) return { type, id };
  const { contact_id } = payload as { contact_id: string | null };
  return contact_id ? { type: "contact", id: contact_id } : null;
}

export interface WebhookPost {
  webhookId: string;
  /** The contact that the webhook's actions have created or found. */
  contactId: string | null;
  body: unknown;
}

/** Call this after the actions of an inbound webhook, in the same transaction. The runs take over its `causes`. */
export function startByWebhook(tx: Tx, { webhookId, contactId, body }: WebhookPost): void {
  const about = contactId ? { type: "contact", id: contactId } : null;
  const { causes } = tx;
  for (const workflow of workflowsStartedBy(tx, webhookId)) {
    beginRun(tx, workflow, { triggered_by: "webhook", about, payload: body, causes });
  }
}

export function runNow(tx: Tx, id: string, subject: RunSubject): string {
  const workflow = workflowById(tx, id);
  if (!workflow.is_active) throw refuse("CONFLICT", "This workflow is paused. Resume it first.");
  countForHour(tx, "run");
  const { entity_type: type, entity_id } = subject;
  const about = type && entity_id ? { type, id: contactById(tx, entity_id).id } : null;
  return beginRun(tx, workflow, { triggered_by: "manual", about });
}

const TIMEOUT_MS = 10_000;

export async function waitForOutcome(
  service: Service,
  account: Account,
  run_id: string,
): Promise<RunOutcome> {
  const giveUpAt = performance.now() + TIMEOUT_MS;
  await service.startJobs(account);
  for (;;) {
    const { status = "failed", error = "It was deleted." } = findRun(account, run_id) ?? {};
    if (status !== "running" || performance.now() > giveUpAt) return { run_id, status, error };
    await pause(50);
  }
}
