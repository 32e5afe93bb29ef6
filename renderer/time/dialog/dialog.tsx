/** All lists of entries load again after a save. */
import { Clock } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { TimeEntry, TimeEntryFields } from "../../../domain/api/time.ts";
import { timeEntries } from "../../api/time-entries.ts";
import { confirmDelete, toastDeleted } from "../../records/confirm-delete.ts";
import { useChange } from "../../records/form/use-change.ts";
import { useForm } from "../../records/form/use-form.ts";
import { useTimerStore } from "../../stores/timer.ts";
import { DangerLinkButton, PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { pointFault } from "../../ui/decimal.ts";
import { isBilled } from "../../ui/durations.ts";
import type { LinkedEntity } from "../../ui/entity-link-picker.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { Modal } from "../../ui/modal.tsx";
import { homeCurrencyCode } from "../../ui/money.ts";
import { TimeFields } from "./fields.tsx";
import {
  newTimeValues,
  type TimeDialogMode,
  type TimeValues,
  timesOf,
  timeValuesOf,
  workOf,
} from "./values.ts";

interface TimeEntryDialogProps {
  open: boolean;
  onClose: () => void;
  /** The entry to change. Without it, a new one is created. */
  entry?: TimeEntry;
  /** The records that a new entry is linked to. */
  defaults?: readonly LinkedEntity[];
  initialMode?: TimeDialogMode;
}

export function TimeEntryDialog({ open, ...props }: TimeEntryDialogProps) {
  return open ? <OpenDialog key={props.entry?.id} {...props} /> : null;
}

const WORDS = {
  edit: { title: "Edit time", save: "Save", saving: "Saving…" },
  timer: { title: "Start a timer", save: "Start timer", saving: "Starting…" },
  log: { title: "Log time", save: "Log time", saving: "Saving…" },
};

function OpenDialog(props: Omit<TimeEntryDialogProps, "open">) {
  const { entry, defaults, initialMode = "log", onClose } = props;
  const [mode, setMode] = useState(initialMode);
  const [start] = useState(() => (entry ? timeValuesOf(entry) : newTimeValues(defaults)));
  // The name holds the linked records, so that unsaved text about one customer doesn't appear on the page of another.
  const about = entry ? [entry] : (defaults ?? []);
  const form = useForm<TimeValues, TimeValues>({
    name: ["time", ...about.map(({ id }) => id)].join(" "),
    start,
    origin: start,
  });
  const { values, changed, origin } = form;
  const [stored] = useState(() => ({ ...entry, duration: String(entry?.duration_sec) }));
  const change = useChange(stored, ({ description, rate }) => description ?? rate);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const isTimed = entry ? entry.running : mode === "timer";
  const isLocked = entry !== undefined && isBilled(entry);
  const timer = useTimerStore.getState();
  const words = WORDS[entry ? "edit" : mode];

  async function close() {
    if (!busy && (await form.mayClose())) onClose();
  }

  function done() {
    form.finish();
    onClose();
  }

  /** Keeps the dialog open and shows the error if `work` fails. */
  async function attempt(work: () => Promise<void>, failed: string) {
    if (busy) return;
    setError("");
    setBusy(true);
    try {
      await work();
    } catch (failure) {
      setError(cleanErrorMessage(failure, failed));
    } finally {
      setBusy(false);
    }
  }

  async function save() {
    const work = workOf(values, entry, entry && changed);
    if (isTimed && !entry) {
      // `start` shows by itself why it failed.
      if (await timer.start(work)) done();
      return;
    }
    const times = isTimed || isLocked ? {} : timesOf(values, entry ? origin : null);
    const fields: TimeEntryFields = { ...work, ...times };
    if (entry) await change(fields, (change) => timeEntries.update(entry.id, change));
    else await timeEntries.create(fields);
    timer.touch();
    if (entry?.running) void timer.refresh();
    toast.success(entry ? "Time entry saved." : "Time logged.");
    done();
  }

  async function remove({ id, running }: TimeEntry) {
    if (!(await confirmDelete({ title: "Delete this time entry?" }))) return;
    await attempt(async () => {
      await timeEntries.remove(id);
      timer.touch();
      if (running) void timer.refresh();
      toastDeleted("Time entry deleted.", { kind: "time_entries", id }, timer.touch);
      done();
    }, "Could not delete");
  }

  const rateFault = pointFault(values.rate, homeCurrencyCode());
  function submit() {
    if (!isTimed && !values.length.trim()) setError("How long? e.g. 1:30, 45m or 1.5h");
    else if (!isTimed && !values.date) setError("Which day was it?");
    else if (rateFault) setError(`The rate: ${rateFault}.`);
    else void attempt(save, "Could not save");
  }

  return (
    <Modal
      open
      onClose={close}
      dismissable={!busy}
      icon={Clock}
      title={words.title}
      footerStart={
        entry && (
          <DangerLinkButton disabled={busy} onClick={() => remove(entry)}>
            Delete
          </DangerLinkButton>
        )
      }
      footer={
        <>
          <SecondaryButton disabled={busy} onClick={close}>
            Cancel
          </SecondaryButton>
          <PrimaryButton form="time-form" loading={busy} loadingLabel={words.saving}>
            {words.save}
          </PrimaryButton>
        </>
      }
    >
      <form
        id="time-form"
        noValidate
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        <TimeFields
          values={values}
          set={form.set}
          entry={entry}
          isTimed={isTimed}
          isLocked={isLocked}
          mode={entry ? undefined : { value: mode, onChange: setMode }}
        />
        {error && (
          <p role="alert" className="mt-3 text-danger">
            {error}
          </p>
        )}
      </form>
    </Modal>
  );
}
