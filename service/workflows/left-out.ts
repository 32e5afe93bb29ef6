/** Creates tasks that name whom a workflow has left out, because few owners look at run histories. */
import { MAYBE_SENT } from "../../domain/api/texts.ts";
import type { WorkflowStep } from "../../domain/api/workflows.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { fillTemplateVariables } from "../../domain/placeholders.ts";
import { actionOf } from "../../domain/workflows/actions.ts";
import { nextFire } from "../../domain/workflows/schedule.ts";
import type { RunValues } from "../../domain/workflows/variables.ts";
import type { Tx } from "../core/store/account.ts";
import { MAY_BE_DONE } from "../core/store/restored.ts";
import { hasOptedOutOfTexts, isSuppressed } from "../sending/do-not-contact.ts";
import { isLate } from "../sending/workflow-times.ts";
import { addToOwnerTask } from "../tasks/owner-tasks.ts";
import { isMessage } from "./causes.ts";
import { comingSteps } from "./coming-steps.ts";
import { hasAppointmentBegun, isForScheduledDay, MESSAGE_STEPS } from "./deadlines.ts";
import { findWorkflow, isPausedByUser, type Workflow } from "./rows.ts";
import { endRun, type Run } from "./runs.ts";
import { clockTime, inWords } from "./steps/context.ts";
import { isToContact } from "./steps/recipient.ts";
import { recordOf, valuesOf } from "./values.ts";

const REASONS = {
  late: {
    error: "Its time had passed by more than 7 days, so it was closed.",
    what: "has left people out",
    notes:
      "Its time for them had passed before Halvery could go on, perhaps because the computer was off. Please do yourself what is still needed:",
  },
  restored: {
    error: MAY_BE_DONE,
    what: "may have left people out",
    notes:
      "Your records were brought back from a backup or a copy. This was due after it was made, so it may have been done already, or not. Please check, and do yourself what is still needed:",
  },
  unsure: {
    error: MAYBE_SENT,
    what: "may have left people out",
    notes:
      "Twilio had a fault while these texts were sent, and doesn't list them now. So these people have probably got nothing. Please write to them yourself if it is still needed:",
  },
};

type Reason = keyof typeof REASONS;

/** Ends runs that can't go on. */
export function leaveOut(tx: Tx, workflow: Workflow, runs: Run[], reason: Reason): void {
  const missed = runs.map((run) => {
    const steps = [...comingSteps(tx, run, workflow.steps)];
    return { run, steps: steps.filter((step) => !isRefused(tx, run, step)) };
  });
  nameLeftOut(tx, workflow, missed, reason);
  for (const run of runs) endRun(tx, run, "expired", REASONS[reason].error);
}

/** If the contact wants no such messages, the owner mustn't be asked to write one. */
function isRefused(tx: Tx, run: Run, { type, config }: WorkflowStep): boolean {
  const { id, email } = valuesOf(tx, run).contact;
  if (!id) return false;
  if (type === "send_sms") return isToContact(config, "text") && hasOptedOutOfTexts(tx, `${id}`);
  return type === "send_email" && isToContact(config, "email") && isSuppressed(tx, `${email}`);
}

/** Call it if a message was left out because its time had passed. */
export function nameTooLate(tx: Tx, run: Run, { type }: Pick<WorkflowStep, "type">): void {
  const workflow = findWorkflow(tx, run.workflow_id);
  // A reminder of a visit on the same day was too late from the beginning.
  if (!workflow || !isLate(tx, run.due_at)) return;
  const comesAgain = isForScheduledDay(run) && runsAgainNextDay(workflow, run.due_at);
  // Who has written or called is shown as unread, so the owner knows.
  const isAnswer = isMessage(run.triggered_by) && run.results.every(({ type }) => type !== "delay");
  if (comesAgain || isAnswer) return;
  nameLeftOut(tx, workflow, [{ run, steps: [{ type, config: {} }] }], "late");
}

/** Call it if nobody knows whether a text was sent. */
export function nameUnsure(tx: Tx, run: Run, { type }: Pick<WorkflowStep, "type">): void {
  const workflow = findWorkflow(tx, run.workflow_id);
  if (workflow) nameLeftOut(tx, workflow, [{ run, steps: [{ type, config: {} }] }], "unsure");
}

/** Then the next text says the same, such as "Open today". */
function runsAgainNextDay({ trigger_config }: Workflow, due: string | null): boolean {
  const time = Date.parse(due ?? "");
  const next = trigger_config && nextFire(trigger_config, time);
  // The day on which the clocks are set back is longer.
  return next ? next - time < DAY_MS + 2 * HOUR_MS : false;
}

interface Missed {
  run: Run;
  /** What the run didn't do. */
  steps: Pick<WorkflowStep, "type" | "config">[];
}

function nameLeftOut(tx: Tx, workflow: Workflow, missed: Missed[], reason: Reason): void {
  if (isPausedByUser(tx, workflow.id)) return;
  const lines = missed.flatMap((entry) => describe(tx, entry) ?? []);
  if (lines.length === 0) return;
  const { what, notes } = REASONS[reason];
  addToOwnerTask(tx, { title: `The workflow “${workflow.name}” ${what}`, notes }, lines);
}

/** "Ada Tessier: Create task “Call Ada”, Send SMS". Returns undefined if there was nothing left to do. */
function describe(tx: Tx, { run, steps }: Missed): string | undefined {
  if (!recordOf(tx, run)) return undefined;
  // Nobody needs a reminder of an appointment that has begun.
  const pointless = hasAppointmentBegun(tx, run) ? MESSAGE_STEPS : [];
  const actions = steps.filter(({ type }) => type !== "delay" && !pointless.includes(type));
  if (actions.length === 0) return undefined;
  const values = valuesOf(tx, run);
  const labels = actions.map(({ type, config }) => {
    const { label } = actionOf(type);
    if (type !== "create_task") return label;
    return `${label} “${fillTemplateVariables(config.title ?? "", {}, inWords(tx, values))}”`;
  });
  return `${subjectOf(values) || `Due ${clockTime(tx, run.due_at ?? run.created_at)}`}: ${labels.join(", ")}`;
}

function subjectOf({ contact, entity }: RunValues): string {
  const person = contact.full_name || contact.email || contact.phone;
  const record = entity === contact ? null : entity.name;
  return [person, record].filter(Boolean).join(", ");
}
