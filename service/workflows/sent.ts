/**
 * What workflows have written may wait for their hours and limits. By then it may be too late for it, or its contact may be
 * gone: it is asked about once more (`sending/again.ts`), and its run says what became of it.
 */
import type { StepConfig, StepResult } from "../../domain/api/workflows.ts";
import { type Tx, update } from "../ground/store/account.ts";
import type { About, Messages } from "../ground/store/messages.ts";
import { TOO_LATE } from "./late.ts";
import { findWorkflow } from "./rows.ts";
import { findRun, type Run } from "./runs.ts";
import type { Acting } from "./steps/acting.ts";
import type { Whom } from "./steps/whom.ts";
import { whyStop } from "./stopping.ts";
import { recordOf, valuesOf } from "./values.ts";

export function aboutRun({ run, step }: Acting, { contact_id }: Whom, until: string): About {
  const as = `${run.id} ${contact_id ? "contact" : "other"} ${step.id}`;
  const isForDay = run.is_for_day === 1 || undefined;
  return { table: "workflows", id: run.workflow_id, until, isForDay, as };
}

export const MERGED = "This contact was merged with one who was in this workflow, too.";

const waiting = (columns: string) => `
  SELECT ${columns} FROM sms_messages INDEXED BY sms_messages_waiting
  WHERE status IN ('scheduled', 'queued') AND deleted_at IS NULL
    AND status = 'scheduled' AND about ->> '$.table' = 'workflows'
  UNION ALL
  SELECT ${columns} FROM email_messages INDEXED BY email_messages_unsent
  WHERE folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL
    AND folder = 'scheduled' AND about ->> '$.table' = 'workflows'`;

/** The runs whose messages haven't left yet. */
export const STILL_WRITING = waiting("substr(about ->> '$.as', 1, 36)");

/** Lets the messages go that were held while their workflow was paused (`isHeld`). They wait until the last moment. */
export function sendHeld(tx: Tx, workflowId: string): void {
  tx.run(
    `UPDATE jobs SET due_at = ? WHERE kind IN ('texts.send', 'email.send') AND state = 'waiting' AND key IN (
       SELECT id FROM (${waiting("id, about, scheduled_send_at")})
       WHERE about ->> '$.id' = ? AND about ->> '$.until' = scheduled_send_at)`,
    tx.now,
    workflowId,
  );
}

function writtenBy(tx: Tx, { as = "" }: About) {
  const [id = "", whom, ...step] = as.split(" ");
  return { run: findRun(tx, id), isToContact: whom === "contact", step: step.join(" ") };
}

export const workflowMessages: Messages = {
  again(tx, about, to) {
    const { run, isToContact, step } = writtenBy(tx, about);
    // Of thousands of runs the old ones are forgotten, and their messages wait on.
    if (!run) return {};
    if (run.problem_code === "MERGED") return { leftOut: MERGED };
    const written = messageOf(tx, run, step);
    if (run.triggered_by === "schedule" && isDayOver(tx, run, written)) {
      return { leftOut: TOO_LATE };
    }
    if (run.entity_id && !recordOf(tx, run)) {
      return { leftOut: "Left out: the record that it was about was deleted." };
    }
    const stopIf = waitBefore(tx, run, step)?.stop_if;
    const reason = stopIf && whyStop(tx, run, stopIf);
    if (reason) return { leftOut: reason };
    if (!isToContact) return {};
    const { contact } = valuesOf(tx, run);
    if (!contact.id) return { leftOut: "Left out: the contact was deleted." };
    if (written?.contact_id && written.contact_id !== contact.id) {
      return { leftOut: "Left out: the record that it was about has another contact by now." };
    }
    const email = String(contact.email ?? "").trim();
    return to.includes("@") && email ? { to: email } : {};
  },
  /** False if failures have paused the workflow, because what it wrote before is right all the same. */
  isHeld: (tx, id) =>
    tx.get(
      "SELECT 1 FROM workflows WHERE id = ? AND is_active = 0 AND last_status IS NOT 'auto_paused'",
      id,
    ) !== undefined,
  leftOut(tx, about, detail) {
    const { run, step } = writtenBy(tx, about);
    if (run) correct(tx, run, step, { status: "skipped", detail });
  },
};

/** The last wait before a step. It may name reasons not to write, such as an answer. */
function waitBefore(tx: Tx, { workflow_id, results }: Run, step: string): StepConfig | undefined {
  const at = results.findIndex(({ id }) => id === step);
  const wait = results.slice(0, at).findLast(({ type }) => type === "delay");
  return findWorkflow(tx, workflow_id)?.steps.find(({ id }) => id === wait?.id)?.config;
}

interface Written {
  /** The person whose name the message has in it, or with whom they were merged since. */
  contact_id: string | null;
  scheduled_send_at: string | null;
  until: string | null;
}

const messageOf = (tx: Tx, { outputs }: Run, step: string): Written | undefined =>
  tx.get<Written>(
    `SELECT contact_id, scheduled_send_at, about ->> '$.until' AS until FROM sms_messages WHERE id = ?1
     UNION ALL
     SELECT contact_id, scheduled_send_at, about ->> '$.until' FROM email_messages WHERE id = ?1`,
    (outputs[step]?.output as { message_id?: string } | undefined)?.message_id,
  );

/** Returns when the last message of the run goes, if it waits for its hours or for room. */
export function lastLeaves(tx: Tx, run: Run): string {
  const step = run.results.findLast(({ type }) => type === "send_sms" || type === "send_email");
  const { scheduled_send_at: time, until } = messageOf(tx, run, step?.id ?? "") ?? {};
  return time && time > tx.now && time !== until ? time : tx.now;
}

/**
 * What a schedule writes belongs to its day. Only hours and limits may move it to a later one, and then it goes until the
 * schedule writes again.
 */
const isDayOver = (tx: Tx, { sends_until: end }: Run, written: Written | undefined): boolean =>
  end !== null && end <= tx.now && (written?.scheduled_send_at ?? "") < end;

/** The run went on, or is over, and only now it is known what became of one of its steps. */
export function correct(tx: Tx, { id, results }: Run, step: string, now: Partial<StepResult>) {
  const corrected = results.map((one) => (one.id === step ? { ...one, ...now } : one));
  update(tx, "workflow_runs", id, { results: JSON.stringify(corrected) });
}
