/** Creates or changes a task, event or meeting. */
import { CalendarPlus } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { Task, TaskBefore, TaskKind } from "../../../domain/api/tasks.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { useForm } from "../../records/form/use-form.ts";
import { useLateValues } from "../../records/form/use-late-values.ts";
import { linkTo, pickedContact } from "../../records/picks.ts";
import type { PickedRecord } from "../../records/record-picker.tsx";
import { DangerLinkButton, PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { Modal } from "../../ui/modal.tsx";
import { type ChangeScope, TaskFormFields } from "./fields.tsx";
import {
  changedTaskFields,
  formerFields,
  hasNewRepeat,
  NO_TASK,
  newTaskFields,
  problemsOf,
  type TaskValues,
  taskValues,
  withEnd,
  withNewer,
} from "./values.ts";

interface TaskEditorDialogProps {
  open: boolean;
  onClose: () => void;
  onSaved: (task: Task) => void;
  /** Adds a "Delete" button for an existing task. */
  onDelete?: () => void;
  /** The task to change. Without it, the dialog creates a new one. */
  initialTask?: Task;
  initialContactId?: string;
  /** Hides the field for the contact, which stays as given. */
  lockContact?: boolean;
  initialDealId?: string;
  initialCompanyId?: string;
  /** ISO text. */
  initialDueAt?: string;
  initialKind?: TaskKind;
}

export function TaskEditorDialog({ open, ...props }: TaskEditorDialogProps) {
  return open ? <OpenDialog key={props.initialTask?.id} {...props} /> : null;
}

type OpenProps = Omit<TaskEditorDialogProps, "open">;
type Links = Pick<TaskValues, "contact" | "company">;

const linksOf = ({ initialTask: task, initialContactId, initialCompanyId }: OpenProps): Links => ({
  contact: linkTo(task ? task.contact_id : initialContactId),
  company: linkTo(task ? task.company_id : initialCompanyId),
});

async function loadLinks(props: OpenProps): Promise<Links> {
  const { initialTask: task } = props;
  const links = linksOf(props);
  const [contact, company] = await Promise.all([
    links.contact && loadContact(links.contact.id, task?.contact_name),
    links.company && loadCompany(links.company.id, task ? "Linked company" : "Company"),
  ]);
  return { contact, company };
}

async function loadContact(id: string, name?: string | null): Promise<PickedRecord> {
  if (name) return { id, name };
  const contact = await apiClient.contacts.get(id).catch(() => null);
  return contact ? pickedContact(contact) : { id, name: "Linked contact" };
}

async function loadCompany(id: string, fallbackName: string): Promise<PickedRecord> {
  const company = await apiClient.companies.get(id).catch(() => null);
  return { id, name: company?.name ?? fallbackName };
}

function startValues(props: OpenProps): TaskValues {
  const { initialTask, initialDueAt, initialKind } = props;
  const links = linksOf(props);
  if (initialTask) return { ...NO_TASK, ...taskValues(initialTask), ...links };
  const start = { ...NO_TASK, ...links, kind: initialKind ?? "task" };
  return { ...start, ...withEnd(start, { due: initialDueAt ?? null }) };
}

/**
 * The key of the unsaved text. It names everything given, so that text for another contact, deal or time doesn't appear
 * here.
 */
function draftName(props: OpenProps): string {
  const { initialTask, initialKind, initialDueAt } = props;
  const { initialContactId, initialCompanyId, initialDealId } = props;
  const given = [initialKind, initialDueAt, initialContactId, initialCompanyId, initialDealId];
  return `task ${initialTask?.id ?? `new ${given.join(" ")}`}`;
}

function OpenDialog(props: OpenProps) {
  const { onClose, onSaved, onDelete, initialTask, initialDealId, lockContact } = props;
  const [start] = useState(() => startValues(props));
  const form = useForm<TaskValues, TaskValues>({
    name: draftName(props),
    start,
    origin: start,
  });
  useLateValues(
    form,
    () => loadLinks(props),
    (links) => links,
  );
  /** What the user has entered, and the task as the user last saw it stored. */
  const { values, origin } = form;
  const [chosenScope, setScope] = useState<ChangeScope>("this");
  const [saving, setSaving] = useState(false);
  const [showsProblems, setShowsProblems] = useState(false);
  const [theirs, setTheirs] = useState<TaskBefore>({});
  const { kind } = values;
  const isSeries = Boolean(initialTask?.recurrence);
  // A new repeat rule always applies to this and all later dates.
  const isForAll = hasNewRepeat(values, origin);
  const scope = isForAll ? "future" : chosenScope;

  async function close() {
    if (!saving && (await form.mayClose())) onClose();
  }

  async function submit() {
    if (saving || !values.title.trim()) return;
    setShowsProblems(true);
    if (Object.keys(problemsOf(values, origin)).length > 0) return;
    setSaving(true);
    try {
      const saved = await save();
      const isUndated = !saved.due_at && (!initialTask || initialTask.due_at);
      toast(initialTask ? "Task updated." : "Task created.", {
        description: isUndated && "Without a date it stands in the agenda, under “No date”.",
      });
      form.finish();
      onSaved(saved);
      onClose();
    } catch (failure) {
      const newer = changedMeanwhile<TaskBefore>(failure);
      if (newer) {
        setTheirs(newer);
        const stored = withNewer(origin, newer);
        form.setOrigin(stored);
        // Text fields and the start show a note of their own, but links don't.
        if (stored.contact !== origin.contact || stored.company !== origin.company) {
          toast.error("Somebody else has linked this to others. Save again to keep yours.");
        }
        return;
      }
      console.error(failure);
      const what = `Failed to ${initialTask ? "update" : "create"} task.`;
      toast.error(what, { description: cleanErrorMessage(failure) });
    } finally {
      setSaving(false);
    }
  }

  async function save(): Promise<Task> {
    const { create, update } = apiClient.tasks;
    if (!initialTask) return create(newTaskFields(values, initialDealId ?? null));
    const fields = changedTaskFields(values, origin);
    const changes = { ...fields, before: formerFields(fields, origin) };
    const saved = await (isSeries
      ? update(initialTask.id, changes, scope)
      : update(initialTask.id, changes));
    if (!saved) throw new Error("This task is no longer there.");
    return saved;
  }

  return (
    <Modal
      open
      onClose={close}
      dismissable={!saving}
      icon={CalendarPlus}
      title={`${initialTask ? "Edit" : "New"} ${kind}`}
      footerStart={
        initialTask &&
        onDelete && (
          <DangerLinkButton disabled={saving} onClick={onDelete}>
            Delete
          </DangerLinkButton>
        )
      }
      footer={
        <>
          <SecondaryButton disabled={saving} onClick={close}>
            Cancel
          </SecondaryButton>
          <PrimaryButton form="task-form" disabled={!values.title.trim()} loading={saving}>
            {initialTask ? "Save changes" : `Create ${kind}`}
          </PrimaryButton>
        </>
      }
    >
      <form
        id="task-form"
        noValidate
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <TaskFormFields
          values={values}
          set={form.set}
          problems={showsProblems ? problemsOf(values, origin) : {}}
          theirs={theirs}
          id={initialTask?.id}
          lockContact={lockContact}
          saving={saving}
          scope={isSeries ? { value: scope, onChange: setScope, isForAll } : undefined}
        />
      </form>
    </Modal>
  );
}
