/**
 * Checks messages again right before they are sent (`sending/recheck.ts`), because they may have waited for open hours
 * and free limits. The run shows what happened to them.
 */
import { MAYBE_SENT } from "../../domain/api/texts.ts";
import type { StepConfig, StepResult } from "../../domain/api/workflows.ts";
import { isShortWait } from "../../domain/workflows/waits.ts";
import { type Tx, update } from "../core/store/account.ts";
import type { About, Messages } from "../core/store/messages.ts";
import type { Db } from "../core/store/sqlite.ts";
import type { MaxWait } from "../sending/replies-fetched.ts";
import {
  daytimeNeed,
  hasMissedDay,
  isAbroad,
  MESSAGE_STEPS,
  maxWaitForReplies,
  TOO_LATE,
} from "./deadlines.ts";
import { nameTooLate, nameUnsure } from "./left-out.ts";
import { findWorkflow, isPausedByUser } from "./rows.ts";
import { findRun, type Run } from "./runs.ts";
import type { StepContext } from "./steps/context.ts";
import type { Recipient } from "./steps/recipient.ts";
import { stopReason } from "./stop-reasons.ts";
import { recordOf, valuesOf } from "./values.ts";

export function aboutRun(
  { tx, run, step }: StepContext,
  { contact_id }: Recipient,
  until: string,
): About {
  const as = `${run.id} ${contact_id ? "contact" : "other"} ${step.id}`;
  const isForDay = run.is_for_day === 1 || undefined;
  const needsDaytime = daytimeNeed(tx, run);
  const due = run.due_at ?? undefined;
  return { table: "workflows", id: run.workflow_id, until, isForDay, needsDaytime, due, as };
}

export const MERGED = "This contact was merged with one who was in this workflow, too.";

const selectUnsent = (columns: string) => `
  SELECT ${columns} FROM sms_messages INDEXED BY sms_messages_waiting
  WHERE status IN ('scheduled', 'queued') AND deleted_at IS NULL
    AND status = 'scheduled' AND about ->> '$.table' = 'workflows'
  UNION ALL
  SELECT ${columns} FROM email_messages INDEXED BY email_messages_unsent
  WHERE folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL
    AND folder = 'scheduled' AND about ->> '$.table' = 'workflows'`;

export const SELECT_RUNS_WITH_UNSENT = selectUnsent("substr(about ->> '$.as', 1, 36)");

/**
 * Sends the messages that waited because their workflow was paused (`isHeld`). They are scheduled for their last
 * moment.
 */
export function sendHeldMessages(tx: Tx, workflowId: string): void {
  tx.run(
    `UPDATE jobs SET due_at = ? WHERE kind IN ('texts.send', 'email.send') AND state = 'waiting' AND key IN (
       SELECT id FROM (${selectUnsent("id, about, scheduled_send_at")})
       WHERE about ->> '$.id' = ? AND about ->> '$.until' = scheduled_send_at)`,
    tx.now,
    workflowId,
  );
}

function writerOf(db: Db, { as = "" }: About) {
  const [id = "", whom, ...step] = as.split(" ");
  return { run: findRun(db, id), isToContact: whom === "contact", step: step.join(" ") };
}

export const workflowMessages: Messages = {
  recheck(tx, about, to) {
    const { run, isToContact, step } = writerOf(tx, about);
    // Old runs are deleted, but their messages may still wait.
    if (!run) return {};
    if (run.problem_code === "MERGED") return { leftOut: MERGED };
    const message = messageOf(tx, run, step);
    if (run.triggered_by === "schedule" && isDayOver(tx, run, to, message)) {
      return { leftOut: TOO_LATE };
    }
    if (run.entity_id && !recordOf(tx, run)) {
      return { leftOut: "Left out: the record that it was about was deleted." };
    }
    const reason = reasonSinceWait(tx, run, step);
    if (reason) return { leftOut: reason };
    if (!isToContact) return {};
    const { contact } = valuesOf(tx, run);
    if (!contact.id) return { leftOut: "Left out: the contact was deleted." };
    if (message?.contact_id && message.contact_id !== contact.id) {
      return { leftOut: "Left out: the record that it was about has another contact by now." };
    }
    if (!to.includes("@")) return {};
    const email = String(contact.email ?? "").trim();
    return email
      ? { to: email }
      : { leftOut: "Left out: the contact has no email address any more." };
  },
  waitsForReplies(db, about) {
    const { run, step } = writerOf(db, about);
    return run && waitsForReplies(db, run, step);
  },
  // If failures have paused the workflow, its earlier messages are still right.
  isHeld: isPausedByUser,
  leftOut(tx, about, detail) {
    const { run, step } = writerOf(tx, about);
    if (!run) return;
    correctResult(tx, run, step, { status: "skipped", detail });
    const result = run.results.find(({ id }) => id === step);
    const isTooLate = detail === TOO_LATE || (about.until && about.until <= tx.now);
    if (result && detail === MAYBE_SENT) nameUnsure(tx, run, result);
    else if (result && isTooLate) nameTooLate(tx, run, result);
  },
};

/** Returns how long a message or call may wait for replies that can't be fetched yet, if they decide about it. */
export function waitsForReplies(db: Db, run: Run, step: string): MaxWait | undefined {
  const wait = waitBefore(db, run, step);
  return wait && maxWaitForReplies(run, wait);
}

/** Returns why a message or call must be left out, if the contact has answered since the wait before it. */
export function reasonSinceWait(tx: Tx, run: Run, step: string): string | undefined {
  const stopIf = waitBefore(tx, run, step)?.stop_if;
  return stopIf ? stopReason(tx, run, stopIf) : undefined;
}

/**
 * Returns the last wait before this step that an answer would end. "Wait until 9:00" often follows "Wait for 2 days", so
 * waits without a message between them count together. Short waits don't check for answers, and those in branches are
 * short. The step itself may have no result yet.
 */
function waitBefore(db: Db, { workflow_id, results }: Run, step: string): StepConfig | undefined {
  const steps = findWorkflow(db, workflow_id)?.steps ?? [];
  const index = results.findIndex(({ id }) => id === step);
  const before = index === -1 ? results : results.slice(0, index);
  let hasWaited = false;
  for (const { id, type } of before.toReversed()) {
    if (hasWaited && MESSAGE_STEPS.includes(type)) return undefined;
    const config = type === "delay" && steps.find((wait) => wait.id === id)?.config;
    if (!config || isShortWait(config)) continue;
    if (Object.values(config.stop_if ?? {}).includes(true)) return config;
    hasWaited = true;
  }
  return undefined;
}

interface SentMessage {
  /** The contact who is named in the message, or with whom that contact was merged. */
  contact_id: string | null;
  scheduled_send_at: string | null;
}

/** The output of a step that sends a message. */
interface SentOutput {
  message_id?: string;
}

const messageOf = (tx: Tx, { outputs }: Run, step: string): SentMessage | undefined =>
  tx.get<SentMessage>(
    `SELECT contact_id, scheduled_send_at FROM sms_messages WHERE id = ?1
     UNION ALL
     SELECT contact_id, scheduled_send_at FROM email_messages WHERE id = ?1`,
    (outputs[step]?.output as SentOutput | undefined)?.message_id,
  );

/**
 * Returns when the last message of the run was sent or given up. If one still waits, returns the time for which it is planned,
 * or the present time if that has passed. Ignores messages for which the daily limit has no room. In epoch milliseconds.
 */
export function lastSendTime(tx: Tx, { outputs }: Run): number | undefined {
  const ids = Object.values(outputs).map(({ output }) => (output as SentOutput).message_id);
  const columns = "id, sent_at, updated_at, about ->> '$.until' AS until";
  const last = tx.get<{ time: string | null }>(
    `SELECT max(CASE WHEN job.id IS NULL THEN min(coalesce(sent_at, updated_at), ?2)
                     WHEN job.due_at IS NOT until THEN max(job.due_at, ?2) END) AS time
     FROM (SELECT ${columns} FROM sms_messages WHERE id IN (SELECT value FROM json_each(?1))
           UNION ALL
           SELECT ${columns} FROM email_messages WHERE id IN (SELECT value FROM json_each(?1))) message
     LEFT JOIN jobs job ON job.kind IN ('texts.send', 'email.send') AND job.key = message.id`,
    JSON.stringify(ids),
    tx.now,
  );
  return last?.time ? Date.parse(last.time) : undefined;
}

/**
 * Messages of a schedule belong to the day on which they were written. Only hours, limits and the night abroad may delay
 * them, until the schedule runs again.
 */
function isDayOver(tx: Tx, run: Run, to: string, message: SentMessage | undefined): boolean {
  const { sends_until: end } = run;
  const planned = message?.scheduled_send_at ?? "";
  if (end === null || planned >= end || isAbroad(tx, to)) return false;
  return end <= tx.now || (!to.includes("@") && hasMissedDay(tx, run, to, planned || null));
}

export function correctResult(
  tx: Tx,
  { id, results }: Run,
  step: string,
  correction: Partial<StepResult>,
) {
  const corrected = results.map((result) =>
    result.id === step ? { ...result, ...correction } : result,
  );
  update(tx, "workflow_runs", id, { results: JSON.stringify(corrected) });
}
