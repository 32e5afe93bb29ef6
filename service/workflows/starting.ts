/** What starts workflows, besides their schedules. */
import { setTimeout as pause } from "node:timers/promises";
import type { RunOutcome, RunSubject } from "../../domain/api/workflows.ts";
import { type RecordEvent, WORKFLOW_TRIGGER_EVENTS } from "../../domain/events.ts";
import { contactById } from "../contacts/contacts.ts";
import { causesBy, type EventOf, listen } from "../ground/jobs/events.ts";
import { refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { countForHour } from "../sending/gate.ts";
import { isMessage } from "./causes.ts";
import { isAwaited, listeningTo, workflowById } from "./rows.ts";
import { beginRun, findRun } from "./runs.ts";

export const startingByEvents = listen(
  WORKFLOW_TRIGGER_EVENTS,
  (tx, event) => startAll(tx, event),
  {
    wants: ({ name }, db) => isAwaited(db, name),
    cutOff: (tx, event) => startAll(tx, event, TOO_LONG),
  },
);

const TOO_LONG =
  "It would have been the next in a chain of workflows that start each other. Halvery stops these after five.";

function startAll(tx: Tx, event: EventOf<RecordEvent>, stopped?: string): void {
  if (event.name === "email.received" && cameBefore(tx, event.entity_id)) return;
  const { name: triggered_by, payload } = event;
  const about = subjectOf(event);
  const at = timeOf(event);
  const beginning = { triggered_by, payload, about, causes: causesBy(event), at, stopped };
  for (const workflow of listeningTo(tx, triggered_by)) beginRun(tx, workflow, beginning);
}

interface Times {
  received_at?: string;
  sent_at?: string | null;
  started_at?: string;
}

/** A letter may have waited for weeks until the program was opened. An answer is as old as what it answers. */
function timeOf({ name, payload, created_at }: EventOf<RecordEvent>): string {
  if (!isMessage(name)) return created_at;
  const { received_at, sent_at, started_at } = payload as Times;
  const time = received_at ?? sent_at ?? started_at ?? created_at;
  // Whoever writes can put any date on a letter, also one to come.
  return time < created_at ? time : created_at;
}

/** To another mailbox of the account: one letter is answered once. */
const cameBefore = (db: Db, id: string): boolean =>
  db.get(
    `SELECT 1 FROM email_messages m JOIN email_messages first ON first.header_id = m.header_id
     WHERE m.id = ? AND first.rowid < m.rowid AND first.direction = 'inbound' AND first.arrived_at IS NOT NULL`,
    id,
  ) !== undefined;

/** Messages and calls are about the person at the other end; what was deleted can't be worked on. */
function subjectOf({ name, entity_type: type, entity_id: id, payload }: EventOf<RecordEvent>) {
  if (name.endsWith(".deleted")) return null;
  if (!isMessage(name)) return { type, id };
  const { contact_id } = payload as { contact_id: string | null };
  return contact_id ? { type: "contact", id: contact_id } : null;
}

export interface Posted {
  webhookId: string;
  /** Whom its actions have made or found. */
  contactId: string | null;
  body: unknown;
}

/** After the actions of an inbound webhook, in their transaction. Its `causes` go on. */
export function startByWebhook(tx: Tx, { webhookId, contactId, body }: Posted): void {
  const about = contactId ? { type: "contact", id: contactId } : null;
  const { causes } = tx;
  for (const workflow of listeningTo(tx, webhookId)) {
    beginRun(tx, workflow, { triggered_by: "webhook", about, payload: body, causes });
  }
}

/** Answers the id of the run. */
export function runNow(tx: Tx, id: string, subject: RunSubject): string {
  const workflow = workflowById(tx, id);
  if (!workflow.is_active) throw refuse("CONFLICT", "This workflow is paused. Resume it first.");
  countForHour(tx, "run");
  const { entity_type: type, entity_id } = subject;
  const about = type && entity_id ? { type, id: contactById(tx, entity_id).id } : null;
  return beginRun(tx, workflow, { triggered_by: "manual", about });
}

const PATIENCE = 10_000;

/** Waits for its end, as long as people do. */
export async function outcomeOf(
  service: Service,
  account: Account,
  run_id: string,
): Promise<RunOutcome> {
  const giveUpAt = performance.now() + PATIENCE;
  await service.startJobs(account);
  for (;;) {
    const { status = "failed", error = "It was deleted." } = findRun(account, run_id) ?? {};
    if (status !== "running" || performance.now() > giveUpAt) return { run_id, status, error };
    await pause(50);
  }
}
