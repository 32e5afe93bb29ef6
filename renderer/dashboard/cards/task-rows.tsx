import { useState } from "react";
import { Link } from "react-router";
import { appointmentTitle, type ShownTask, taskPage } from "../../records/projected-task.ts";
import { Checkbox } from "../../ui/choice.tsx";
import { classes } from "../../ui/classes.ts";
import { StatusPill } from "../../ui/pill.tsx";
import { appointmentDetails, dueAgoText, timeText } from "../day.ts";
import { WidgetRow } from "../widget-card.tsx";

const ROW = "flex items-center gap-3 border-line border-t";

interface TaskRowsProps extends Omit<TaskRowProps, "task"> {
  tasks: readonly ShownTask[];
}

/** Users who never complete their tasks have thousands of overdue ones after some years. */
const MAX_ROWS = 20;

export function TaskRows({ tasks, ...row }: TaskRowsProps) {
  const more = tasks.length - MAX_ROWS;
  return (
    <>
      {tasks.slice(0, MAX_ROWS).map((task, index) => (
        // Not the id: completing a repeating task gives it a new id, and its row must keep the focus.
        <DashboardTaskRow key={index} task={task} {...row} />
      ))}
      {more > 0 && (
        <WidgetRow to="/tasks" className={classes("text-second", row.indent && "pl-19")}>
          {more.toLocaleString()} more
        </WidgetRow>
      )}
    </>
  );
}

interface TaskRowProps {
  task: ShownTask;
  overdue?: boolean;
  /** Aligns the titles with those of appointments, which begin with a column for the time. */
  indent?: boolean;
  onToggle: (task: ShownTask) => Promise<void>;
}

function DashboardTaskRow({ task, overdue, indent, onToggle }: TaskRowProps) {
  const [busy, setBusy] = useState(false);
  const done = task.is_done === 1;
  const toggle = async () => {
    // Don't disable the checkbox instead, because it would lose the focus.
    if (busy) return;
    setBusy(true);
    await onToggle(task);
    setBusy(false);
  };
  return (
    <li className={classes(ROW, "h-10", done && "*:opacity-60")}>
      <span className={classes("flex shrink-0 justify-end", indent && "w-16")}>
        <Checkbox
          shape="circle"
          aria-label={`Mark task "${task.title}" ${done ? "not done" : "complete"}`}
          checked={done !== busy}
          onChange={toggle}
        />
      </span>
      <span className="flex min-w-0 flex-auto items-center gap-3">
        <Link
          to={taskPage(task)}
          title={task.title}
          className={classes("truncate hover:underline", done && "text-muted line-through")}
        >
          {task.title}
        </Link>
        {task.is_priority === 1 && (
          <span className="shrink-0 narrow-cell:hidden rounded-sm bg-accent-soft px-1.5 font-medium text-[11.5px] text-accent-ink leading-4.5">
            priority
          </span>
        )}
      </span>
      {task.contact_id && (
        <Link
          to={`/contacts/${task.contact_id}`}
          // Shrinks before the title does.
          className="min-w-[min(6rem,18%)] @max-[400px]/cell:min-w-0 max-w-[40%] shrink-[9999] truncate text-right text-second hover:text-ink"
        >
          {task.contact_name}
        </Link>
      )}
      <span className="flex w-16 shrink-0 justify-end @max-[300px]/cell:hidden text-second">
        {overdue && !done && task.due_at ? (
          <span title={dueAgoText(task.due_at)}>
            <StatusPill tone="danger">Overdue</StatusPill>
          </span>
        ) : (
          !overdue && timeText(task)
        )}
      </span>
    </li>
  );
}

const RSVP_PILLS = {
  yes: <StatusPill tone="success">Confirmed</StatusPill>,
  maybe: <StatusPill tone="warning">Maybe</StatusPill>,
  no: <StatusPill tone="danger">Not coming</StatusPill>,
};

export function AppointmentRow({ task }: { task: ShownTask }) {
  const contact = task.contact_id && `/contacts/${task.contact_id}`;
  return (
    <li className={classes(ROW, "min-h-14 py-2")}>
      <span className="w-16 shrink-0 self-start font-medium">{timeText(task) || "All day"}</span>
      <Link to={taskPage(task)} className="group min-w-0 flex-1">
        <span className="block truncate">
          <span className="font-medium group-hover:underline">{appointmentTitle(task)}</span>
          {task.contact_name && <span className="text-second"> · {task.contact_name}</span>}
        </span>
        <span className="block truncate text-[12.5px] text-second leading-4.75">
          {appointmentDetails(task)}
        </span>
      </Link>
      {task.rsvp_status && (
        <span className="narrow-cell:hidden">{RSVP_PILLS[task.rsvp_status]}</span>
      )}
      {contact && (
        <Link to={contact} className="shrink-0 text-second text-small hover:text-ink">
          Open contact
        </Link>
      )}
    </li>
  );
}
