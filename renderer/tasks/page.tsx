/** The page of one stored task, event or meeting. */
import { format, startOfDay } from "date-fns";
import { Pencil, Star, Trash2 } from "lucide-react";
import { useState } from "react";
import { useNavigate, useParams } from "react-router";
import { toast } from "sonner";
import type { Task } from "../../domain/api/tasks.ts";
import { changeFrom } from "../../domain/changes.ts";
import { apiClient } from "../api/client.ts";
import { contactFullName } from "../records/contact-name.ts";
import { changedMeanwhile } from "../records/form/changed-meanwhile.ts";
import { RecordAbsent } from "../records/page/absent.tsx";
import { BackLink } from "../records/page/back-link.tsx";
import { isTaskOverdue } from "../records/task-due.ts";
import { useAppStore } from "../stores/app.ts";
import { IconButton, SecondaryButton } from "../ui/button.tsx";
import { Checkbox } from "../ui/choice.tsx";
import { classes } from "../ui/classes.ts";
import { alertDialog } from "../ui/confirm.ts";
import { formatDateText, formatRelativeTime, isWholeDay, relativeTimeText } from "../ui/dates.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { useLoad } from "../ui/use-load.ts";
import { useNow } from "../ui/use-now.ts";
import { useReturn } from "../ui/use-return.ts";
import { confirmTaskDelete, googleDeleteNotice } from "./delete.ts";
import { ColourSwatchPicker } from "./editor/colour-picker.tsx";
import { TaskEditorDialog } from "./editor/dialog.tsx";
import { type LinkedNames, TaskFacts } from "./facts.tsx";
import { calendarColourById } from "./kinds.ts";
import { lastDayOf, timeSpan } from "./times.ts";

export function TaskDetailPage() {
  const { id = "" } = useParams();
  return <TaskPage key={id} id={id} />;
}

async function loadTask(id: string) {
  const task = await apiClient.tasks.get(id);
  if (!task) return null;
  const { contact_id, company_id, deal_id } = task;
  const [contact, company, deal] = await Promise.all([
    contact_id && apiClient.contacts.get(contact_id).catch(() => null),
    company_id && apiClient.companies.get(company_id).catch(() => null),
    deal_id && apiClient.deals.get(deal_id).catch(() => null),
  ]);
  const linked: LinkedNames = {
    contact: contact ? contactFullName(contact) : null,
    company: company ? company.name : null,
    deal: deal ? deal.title : null,
  };
  return { task, linked };
}

function TaskPage({ id }: { id: string }) {
  const navigate = useNavigate();
  const now = useNow().getTime();
  const load = useLoad(() => loadTask(id), [id]);
  useReturn(load.reload);
  const [busy, setBusy] = useState(false);
  const [editing, setEditing] = useState(false);
  const loaded = load.state === "loaded" ? load.value : null;
  if (!loaded)
    return <RecordAbsent load={load} noun="task" list={{ to: "/tasks", name: "calendar" }} />;
  const { task, linked } = loaded;
  const done = task.is_done === 1;

  async function change(write: () => Promise<Task | null>, errorText: string) {
    if (busy) return;
    setBusy(true);
    try {
      const saved = await write();
      // Replies to changes don't contain the rule of the series, so keep the loaded one.
      if (saved && load.state === "loaded") {
        load.change((old) => old && { ...old, task: { ...saved, rule: old.task.rule } });
      } else if (!saved) load.reload();
      void useAppStore.getState().refreshBadges();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, errorText));
      // Show the changes of the other user, so that pressing again is a decision.
      if (changedMeanwhile(failure)) load.reload();
    }
    setBusy(false);
  }
  const update = (fields: Partial<Task>, failed = "Could not update the task.") =>
    change(() => apiClient.tasks.update(id, changeFrom(task, fields)), failed);

  async function remove() {
    const series = Boolean(task.recurrence);
    const answer = await confirmTaskDelete({
      id,
      series,
      title: `Delete "${task.title}"?`,
      body: series
        ? "This removes the whole series. This cannot be undone. To delete just one date, use the Tasks list."
        : "This cannot be undone.",
    });
    if (!answer || busy) return;
    setBusy(true);
    try {
      const deletion = await apiClient.tasks.delete(id, series ? "all" : undefined, answer);
      const notice = googleDeleteNotice(deletion);
      if (notice) toast(notice);
      void useAppStore.getState().refreshBadges();
      navigate("/tasks");
    } catch (failure) {
      setBusy(false);
      await alertDialog({ title: "Delete failed", body: cleanErrorMessage(failure, "Try again.") });
    }
  }

  return (
    <div className="px-(--content-inset) pt-4 pb-8">
      <BackLink to="/tasks" label="Calendar" here={task.title} />
      <header className="mt-3.5 flex flex-wrap items-start gap-x-4 gap-y-3">
        <Checkbox
          shape="circle"
          aria-label={done ? "Mark not done" : "Mark done"}
          checked={done}
          onChange={() =>
            change(() => apiClient.tasks.toggle(id, !done), "Could not update the task.")
          }
          className="mt-1.75"
        />
        <div className="min-w-0 flex-1">
          <h1
            className={classes(
              "text-title [overflow-wrap:anywhere]",
              done && "text-muted line-through",
            )}
          >
            {task.title}
          </h1>
          <DueLine task={task} now={now} />
        </div>
        <div className="flex items-center gap-2">
          <IconButton
            icon={Star}
            bordered
            size={34}
            label={task.is_priority ? "Remove priority" : "Mark as priority"}
            aria-pressed={task.is_priority === 1}
            onClick={() => update({ is_priority: task.is_priority ? 0 : 1 })}
            className={classes(task.is_priority === 1 && "text-star! *:fill-current")}
          />
          <SecondaryButton icon={Pencil} onClick={() => !busy && setEditing(true)}>
            Edit
          </SecondaryButton>
          <SecondaryButton danger icon={Trash2} onClick={remove}>
            Delete
          </SecondaryButton>
        </div>
      </header>
      <div className="mt-5 max-w-180 border-line border-b">
        <TaskFacts
          task={task}
          linked={linked}
          colour={
            <span className="flex items-center gap-4">
              <ColourSwatchPicker
                value={task.color_id}
                kind={task.kind}
                disabled={busy}
                onChange={(color_id) =>
                  color_id !== task.color_id && update({ color_id }, "Could not change the colour.")
                }
              />
              {calendarColourById(task.color_id)?.name ?? "Default"}
            </span>
          }
        />
      </div>
      <TaskEditorDialog
        open={editing}
        initialTask={task}
        onClose={() => setEditing(false)}
        onSaved={load.reload}
      />
    </div>
  );
}

function DueLine({ task, now }: { task: Task; now: number }) {
  const { kind, is_done, completed_at, due_at } = task;
  const last = lastDayOf(task);
  const day =
    due_at &&
    (last
      ? `${formatDateText(due_at, "EEE, MMM d")} – ${format(last, "EEE, MMM d, yyyy")}`
      : `${formatDateText(due_at, "EEE, MMM d, yyyy")} · ${timeSpan(task)}`);
  if (is_done && completed_at) {
    const completed = `Completed ${relativeTimeText(completed_at, now)}`;
    return <p className="text-second">{day ? `${day} · ${completed}` : completed}</p>;
  }
  if (!due_at) return <p className="text-second">No due date</p>;
  const overdue = kind === "task" && !is_done && isTaskOverdue(due_at, now);
  const relative = relativeDue(due_at, now);
  return (
    <p className="text-second">
      <span className={classes(overdue && "text-danger")}>
        {overdue && "Overdue · "}
        {/* After some weeks the relative text is the date itself. Don't show it twice. */}
        {!day?.includes(relative) && `${relative} · `}
      </span>
      {day}
    </p>
  );
}

/** Without a time, count from midnight, so that the text doesn't depend on the time of day. */
function relativeDue(due: string, now: number): string {
  const today = startOfDay(now).getTime();
  if (!isWholeDay(due)) return formatRelativeTime(due, now);
  return Date.parse(due) === today ? "Today" : formatRelativeTime(due, today);
}
