/**
 * Starts workflows for contacts that were tagged together. Bulk changes start none by themselves, because an old workflow
 * might write to hundreds of people. After adding the tags, the page asks the user (`findStartable`), and only the answer
 * "Start it" leads here. The runs belong to the batch of the tags, so undoing it ends them.
 */
import type { StartableWorkflow } from "../../domain/api/workflows.ts";
import { MAX_CONTACTS_TOGETHER } from "../../domain/workflows/triggers.ts";
import { removeAdded } from "../campaigns/audience/add-contacts.ts";
import type { Job } from "../core/jobs/jobs.ts";
import { rowsAddedBy, withUndo } from "../core/records/undo.ts";
import { refuse } from "../core/refusal.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { CAN_WAIT } from "../core/store/change.ts";
import { writeInChunks } from "../core/store/chunks.ts";
import { cancelEmail } from "../email/write.ts";
import { rescheduleWaiting } from "../sending/workflow-times.ts";
import { ADDING_TAGS, type TaggedContact, tagsAddedBy } from "../tags/tags.ts";
import { cancelText } from "../texts/waiting.ts";
import { type Workflow, workflowById, workflowsStartedBy } from "./rows.ts";
import { beginRun, endRun, findRun, type Run } from "./runs.ts";
import { correctResult } from "./sent-messages.ts";
import { isMet } from "./values.ts";

const EVENT = "tag.applied";

/** Returns the workflows that start with one of the tags, and for how many of the contacts. */
export async function findStartable(account: Account, batch: string): Promise<StartableWorkflow[]> {
  const found: StartableWorkflow[] = [];
  for (const workflow of workflowsStartedBy(account, EVENT)) {
    const { length: contacts } = await findContacts(account, workflow, batch);
    if (contacts > 0) found.push({ id: workflow.id, name: workflow.name, contacts });
  }
  return found;
}

/** The user can tag all contacts of a large account. This is more than people add to the contacts of a workflow. */
const MAX_TAGS = 10 * MAX_CONTACTS_TOGETHER;

/** Other writes wait while these runs are started. */
const MAX_IN_CHUNK = 50;

export async function startTogether(account: Account, batch: string, id: string): Promise<void> {
  const workflow = workflowById(account, id);
  if (!workflow.is_active) throw refuse("CONFLICT", "This workflow is paused. Resume it first.");
  const startFor = (tx: Tx, contacts: TaggedContact[]) => {
    for (const payload of contacts) {
      const about = { type: "contact", id: payload.contact_id };
      beginRun(tx, workflow, { triggered_by: EVENT, about, payload, causes: [CAN_WAIT] });
    }
  };
  await writeInChunks(
    account,
    await findContacts(account, workflow, batch),
    (tx, contacts) =>
      withUndo(tx, { id: batch, name: ADDING_TAGS }, (noted) => startFor(noted, contacts)),
    MAX_IN_CHUNK,
  );
}

/**
 * Returns the contacts for whom the workflow's condition is met, each with the first tag that meets it. Somebody who got two
 * tags must not get its messages twice. Leaves out those for whom it has started already, because a request may be repeated.
 */
async function findContacts(
  account: Account,
  { id, condition }: Workflow,
  batch: string,
): Promise<TaggedContact[]> {
  const started = account.all<{ entity_id: string }>(
    `SELECT entity_id FROM workflow_runs WHERE workflow_id = ? AND id IN (SELECT value FROM json_each(?))`,
    id,
    JSON.stringify(rowsAddedBy(account, batch, "workflow_runs")),
  );
  const startedFor = new Set(started.map((run) => run.entity_id));
  const tags = tagsAddedBy(account, batch, MAX_TAGS);
  const contacts = Map.groupBy(tags, ({ contact_id }) => contact_id);
  if (contacts.size > MAX_CONTACTS_TOGETHER) return [];
  const waiting = [...contacts].filter(([contact]) => !startedFor.has(contact));
  const subjectOf = (payload: TaggedContact) => ({
    entity_type: "contact",
    entity_id: payload.contact_id,
    event: EVENT,
    payload,
    outputs: {},
  });
  const found = await writeInChunks(account, waiting, (tx, some) =>
    some.flatMap(([, tags]) => tags.find((tag) => isMet(tx, condition, subjectOf(tag))) ?? []),
  );
  return found.flat();
}

const UNDONE = "The tag that led to this was taken back.";

interface Planned {
  run: string;
  step: string;
}

/**
 * Ends these runs after their tags were taken back. Cancels their messages that weren't sent yet, also those of campaigns to
 * which they have added the contacts.
 */
export function endStartedRuns(tx: Tx, ids: string[]): void {
  const planned = new Map<string, Planned>();
  const recipients: string[] = [];
  for (const id of ids) {
    const run = findRun(tx, id);
    if (!run) continue;
    if (run.status === "running" || run.status === "paused") endRun(tx, run, "skipped", UNDONE);
    for (const [step, { output }] of Object.entries(run.outputs)) {
      if (output.message_id) planned.set(`${output.message_id}`, { run: id, step });
      if (output.recipient_id) recipients.push(`${output.recipient_id}`);
    }
  }
  removeAdded(tx, recipients, UNDONE);
  const waiting = tx.all<Pick<Job, "kind" | "key">>(
    `SELECT kind, key FROM jobs WHERE kind IN ('texts.send', 'email.send') AND state <> 'sending'
       AND key IN (SELECT value FROM json_each(?))`,
    JSON.stringify([...planned.keys()]),
  );
  if (waiting.length === 0) return;
  rescheduleWaiting(
    tx,
    waiting.map(({ key }) => key),
  );
  for (const { kind, key } of waiting) {
    const cancel = kind === "texts.send" ? cancelText : cancelEmail;
    cancel(tx, key);
    const { run, step } = planned.get(key) as Planned;
    correctResult(tx, findRun(tx, run) as Run, step, { status: "skipped", detail: UNDONE });
  }
}
