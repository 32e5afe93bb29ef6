import type { ReactNode } from "react";
import { Link } from "react-router";
import type { TaskDetail } from "../../domain/api/tasks.ts";
import { FieldRow } from "../records/page/panel.tsx";
import { formatDateText, formatRelativeTime } from "../ui/dates.ts";
import { TASK_KIND_LABELS } from "./kinds.ts";
import { recurrenceLabel } from "./repeats.ts";
import { isAllDayTask, lastDayOf } from "./times.ts";

/** The names of the linked records. Null if there is none, or if it was deleted. */
export interface LinkedNames {
  contact: string | null;
  company: string | null;
  deal: string | null;
}

const ANSWERS = { yes: "Yes", no: "No — they can’t make it", maybe: "Maybe" };

interface TaskFactsProps {
  task: TaskDetail;
  linked: LinkedNames;
  colour: ReactNode;
}

export function TaskFacts({ task, linked, colour }: TaskFactsProps) {
  const { kind, recurrence, due_at } = task;
  const isTask = kind === "task";
  const repeats = recurrenceLabel(task.rule, recurrence, due_at);
  return (
    <>
      <FieldRow label="Contact">
        {linked.contact ? (
          <RecordLink to={`/contacts/${task.contact_id}`}>{linked.contact}</RecordLink>
        ) : (
          task.contact_name
        )}
      </FieldRow>
      <FieldRow label="Company">
        {linked.company && (
          <RecordLink to={`/companies/${task.company_id}`}>{linked.company}</RecordLink>
        )}
      </FieldRow>
      <FieldRow label="Deal">
        {linked.deal ? (
          <RecordLink to={`/deals/${task.deal_id}`}>{linked.deal}</RecordLink>
        ) : (
          task.deal_title
        )}
      </FieldRow>
      <FieldRow label="Colour">{colour}</FieldRow>
      <FieldRow label="Created">{formatRelativeTime(task.created_at)}</FieldRow>
      {task.completed_at && (
        <FieldRow label="Completed">{formatRelativeTime(task.completed_at)}</FieldRow>
      )}
      {!isTask && (
        <>
          <FieldRow label="Type">{TASK_KIND_LABELS[kind]}</FieldRow>
          <FieldRow label="Ends">{endText(task)}</FieldRow>
          <FieldRow label="Location">{task.location}</FieldRow>
        </>
      )}
      {kind === "meeting" && task.contact_id && (
        <FieldRow label="Attending">
          {task.rsvp_status ? ANSWERS[task.rsvp_status] : "No answer yet"}
        </FieldRow>
      )}
      {(!isTask || recurrence) && <FieldRow label="Repeats">{repeats}</FieldRow>}
      <FieldRow label="Notes">
        {task.notes ? (
          <span className="whitespace-pre-wrap">{task.notes}</span>
        ) : (
          <span className="text-muted">Nothing written down.</span>
        )}
      </FieldRow>
    </>
  );
}

/** For whole days, shows the last day. */
function endText(task: TaskDetail): string {
  if (!isAllDayTask(task)) return formatRelativeTime(task.end_at);
  const last = lastDayOf(task);
  return last ? formatDateText(last.toISOString(), "EEE, MMM d, yyyy") : "";
}

const RecordLink = ({ to, children }: { to: string; children: ReactNode }) => (
  <Link to={to} className="font-medium hover:underline">
    {children}
  </Link>
);
