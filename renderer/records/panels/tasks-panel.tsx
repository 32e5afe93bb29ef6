/** The tasks of a record, grouped by due date. */

import { compareAsc, parseISO } from "date-fns";
import { DAY_MS } from "../../../domain/durations.ts";
import { Checkbox } from "../../ui/choice.tsx";
import { classes } from "../../ui/classes.ts";
import { useGrowingList } from "../../ui/use-growing-list.tsx";
import { ListRow, PanelEmpty, SectionLabel } from "../page/panel.tsx";
import { type ShownTask, taskPage } from "../projected-task.ts";
import { isSettled, isTaskOverdue } from "../task-due.ts";
import { shortDate, taskDueText } from "./dates.ts";

interface TasksPanelProps {
  tasks: readonly ShownTask[];
  onToggle: (task: ShownTask) => void;
}

export function TasksPanel({ tasks, onToggle }: TasksPanelProps) {
  const rows = Object.entries(taskGroups(tasks)).flatMap(([label, group]) =>
    group.map((task) => ({ label, task })),
  );
  const { drawn, end } = useGrowingList(rows);
  if (tasks.length === 0) return <PanelEmpty>No tasks yet.</PanelEmpty>;
  return (
    <>
      {[...Map.groupBy(drawn, ({ label }) => label)].map(([label, group]) => (
        <section key={label} className="not-first:mt-4.5">
          <SectionLabel tone={label === "Overdue" ? "warning" : undefined}>{label}</SectionLabel>
          {group.map(({ task }) => (
            <RecordTaskRow key={task.id} task={task} onToggle={() => onToggle(task)} />
          ))}
        </section>
      ))}
      {end}
    </>
  );
}

export function taskGroups(tasks: readonly ShownTask[], now = new Date()) {
  const open = tasks.filter((task) => !isSettled(task, now));
  const dated = open
    .flatMap((task) => (task.due_at ? [{ task, due: task.due_at }] : []))
    .sort((a, b) => compareAsc(parseISO(a.due), parseISO(b.due)));
  const soon = now.getTime() + 7 * DAY_MS;
  const groupOf = ({ task, due }: (typeof dated)[number]) => {
    if (task.kind === "task" && isTaskOverdue(due, now)) return "late";
    return Date.parse(due) <= soon ? "soon" : "later";
  };
  const groups = Map.groupBy(dated, groupOf);
  const tasksOf = (group: ReturnType<typeof groupOf>) =>
    (groups.get(group) ?? []).map(({ task }) => task);
  const doneAt = (task: ShownTask) => task.completed_at ?? task.due_at ?? task.created_at;
  return {
    Overdue: tasksOf("late"),
    "This week": tasksOf("soon"),
    Later: tasksOf("later"),
    "No date": open.filter((task) => !task.due_at),
    Done: tasks
      .filter((task) => isSettled(task, now))
      .sort((a, b) => doneAt(b).localeCompare(doneAt(a))),
  };
}

function RecordTaskRow({ task, onToggle }: { task: ShownTask; onToggle: () => void }) {
  const done = task.is_done === 1;
  const when = done
    ? `Completed ${shortDate(task.completed_at)}`
    : task.due_at
      ? `Due ${taskDueText(task.due_at)}`
      : "No due date";
  return (
    <div className="relative not-last:mb-2">
      <span className="absolute inset-y-0 left-3 z-10 flex items-center">
        <Checkbox
          shape="circle"
          aria-label={`Mark task "${task.title}" ${done ? "not done" : "complete"}`}
          checked={done}
          onChange={onToggle}
        />
      </span>
      <ListRow to={taskPage(task)} muted={done}>
        <span className="min-w-0 flex-1 pl-7.5">
          <span
            className={classes("block truncate font-medium", done && "text-muted line-through")}
          >
            {task.title}
          </span>
          <span className="block truncate text-second text-small">{when.trim()}</span>
        </span>
      </ListRow>
    </div>
  );
}
