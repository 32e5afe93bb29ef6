import { type FormEvent, useId } from "react";
import {
  type Invoice,
  type InvoiceSchedule,
  type InvoiceScheduleBody,
  RECURRENCE_FREQUENCIES,
} from "../../../domain/api/billing/invoices.ts";
import { nextRepeatDate, today } from "../../../domain/invoices.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import type { Actions } from "../../records/page/use-actions.ts";
import { DangerLinkButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { confirm } from "../../ui/confirm.ts";
import { DateField } from "../../ui/date-time-field.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { SideField } from "../../ui/side-field.tsx";

export const LABELS: Record<InvoiceSchedule["frequency"], string> = {
  weekly: "Every week",
  monthly: "Every month",
  quarterly: "Every 3 months",
  yearly: "Every year",
};

const STOPPED = "This invoice no longer repeats.";

/** The customer already has this invoice, so the next one follows a period later. */
const valuesOf = (
  { issue_date }: Invoice,
  schedule: InvoiceSchedule | null,
): InvoiceScheduleBody => ({
  frequency: schedule?.frequency ?? "monthly",
  next_run_date: schedule?.next_run_date ?? nextRepeatDate(issue_date, "monthly", today()),
  end_date: schedule?.end_date ?? null,
  auto_send: schedule?.auto_send ?? false,
});

interface ScheduleFormProps {
  invoice: Invoice;
  schedule: InvoiceSchedule | null;
  actions: Actions;
  onClose: () => void;
}

export function ScheduleForm({ invoice, schedule, actions, onClose }: ScheduleFormProps) {
  const { recurringGet, recurringSet } = apiClient.invoices;
  const form = useSharedForm({
    name: `repeat ${invoice.id}`,
    start: valuesOf(invoice, schedule),
    read: async () => valuesOf(invoice, await recurringGet(invoice.id)),
  });
  const { values, set } = form;
  const { frequency, next_run_date, end_date, auto_send } = values;
  const isBusy = actions.running !== null;

  async function save(event: FormEvent) {
    event.preventDefault();
    const saving = () =>
      form.save(
        (values) => values,
        async (change) => ({
          schedule: await recurringSet(invoice.id, { ...change, goes_on: schedule !== null }),
        }),
      );
    await actions.run("repeat", saving, (saved) => {
      if (!saved) return null;
      form.finish();
      onClose();
      const { schedule } = saved;
      return schedule
        ? `Repeats ${LABELS[schedule.frequency].toLowerCase()}, next on ${schedule.next_run_date}.`
        : STOPPED;
    });
  }
  /** The next date follows the frequency, unless the user has chosen it. */
  function choose(next: InvoiceSchedule["frequency"]) {
    const proposed = (option: typeof next) => nextRepeatDate(invoice.issue_date, option, today());
    const isProposed = !schedule && next_run_date === proposed(frequency);
    set({ frequency: next, ...(isProposed && { next_run_date: proposed(next) }) });
  }
  const close = async () => {
    if (await form.mayClose()) onClose();
  };
  async function stop() {
    const isSure = await confirm({
      title: "Stop repeating this invoice?",
      body: "Invoices already made stay as they are.",
      confirmLabel: "Stop repeating",
    });
    const stopping = () => apiClient.invoices.recurringStop(invoice.id);
    if (isSure && (await actions.run("stop", stopping, STOPPED))) {
      onClose();
    }
  }

  const id = useId();
  return (
    <form noValidate onSubmit={save} className="flex flex-col gap-2">
      <SideField label="How often" id={`${id}often`}>
        <SelectInput
          id={`${id}often`}
          value={frequency}
          onChange={({ target }) => choose(target.value as typeof frequency)}
        >
          {RECURRENCE_FREQUENCIES.map((option) => (
            <option key={option} value={option}>
              {LABELS[option]}
            </option>
          ))}
        </SelectInput>
      </SideField>
      <SideField label="Next on" id={`${id}next`}>
        <DateField
          id={`${id}next`}
          required
          min={today()}
          value={next_run_date}
          onChange={(day) => set({ next_run_date: day })}
        />
      </SideField>
      <SideField label="Stop after" id={`${id}end`}>
        <DateField
          id={`${id}end`}
          placeholder="Never"
          min={next_run_date}
          value={end_date ?? ""}
          onChange={(day) => set({ end_date: day || null })}
        />
      </SideField>
      <Checkbox
        className="mt-1"
        checked={auto_send}
        onChange={(isOn) => set({ auto_send: isOn })}
        label="Issue and email it to the customer automatically. Off: it's made as a draft for you to check."
      />
      <p className="text-second text-small">
        The lines are repeated word for word, also a month that they name. To change the price
        later, let a new invoice repeat, and stop this one.
      </p>
      <WorkedTime invoice={invoice} />
      <TheirChanges form={form} />
      <div className="mt-1 flex items-center gap-2">
        <SecondaryButton type="submit" disabled={isBusy}>
          {actions.running === "repeat" ? "Saving…" : "Save"}
        </SecondaryButton>
        <SecondaryButton disabled={isBusy} onClick={close}>
          Cancel
        </SecondaryButton>
        {schedule && (
          <DangerLinkButton disabled={isBusy} onClick={stop} className="ml-auto">
            Stop repeating
          </DangerLinkButton>
        )}
      </div>
    </form>
  );
}

export const WorkedTime = ({ invoice }: { invoice: Invoice }) =>
  invoice.lines.some((line) => line.time_entry_id) && (
    <p className="text-second text-small">
      Worked time is billed once: the next invoices leave it out.
    </p>
  );
