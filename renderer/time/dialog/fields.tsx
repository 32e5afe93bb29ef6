import type { TimeEntry } from "../../../domain/api/time.ts";
import { SegmentedControl, ToggleRow } from "../../ui/choice.tsx";
import { DateField } from "../../ui/date-time-field.tsx";
import { EntityLinkPicker } from "../../ui/entity-link-picker.tsx";
import { FieldGrid, FormField, FormNotice } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { findLinks } from "../links.ts";
import { useRateHint } from "./rate-hint.ts";
import type { TimeDialogMode, TimeValues } from "./values.ts";

interface TimeFieldsProps {
  values: TimeValues;
  set: (change: Partial<TimeValues>) => void;
  entry?: TimeEntry;
  /** A timer sets the date and duration by itself. */
  isTimed: boolean;
  /** Whether the time is on an invoice. */
  isLocked: boolean;
  /** Only for a new entry. */
  mode?: { value: TimeDialogMode; onChange: (mode: TimeDialogMode) => void };
}

export function TimeFields({ values, set, entry, isTimed, isLocked, mode }: TimeFieldsProps) {
  const text = (name: "description" | "startedAt" | "length" | "rate") => ({
    value: values[name],
    onChange: ({ target }: { target: { value: string } }) => set({ [name]: target.value }),
  });
  const rateHint = useRateHint(values.links, entry);
  return (
    <FieldGrid>
      {mode && (
        <SegmentedControl
          {...mode}
          aria-label="How to track it"
          className="col-span-full"
          options={[
            { value: "timer", label: "Start a timer" },
            { value: "log", label: "Log time" },
          ]}
        />
      )}
      {isLocked && (
        <div className="col-span-full">
          <FormNotice>
            This time is on{" "}
            {entry?.invoice_number ? `invoice ${entry.invoice_number}` : "a draft invoice"}, so the
            hours and rate are locked. Unbill it from the Time page to change them.
          </FormNotice>
        </div>
      )}
      <FormField
        label="Linked to"
        span
        hint="Optional. A deal brings its contact and company with it."
      >
        <EntityLinkPicker
          find={findLinks}
          value={values.links}
          onChange={(links) => set({ links })}
        />
      </FormField>
      <FormField label="What did you work on?" span>
        <TextInput
          {...text("description")}
          autoFocus={!entry}
          placeholder="e.g. Site visit, proposal draft"
        />
      </FormField>
      {!isTimed && (
        <>
          <FormField label="Date">
            <DateField
              required
              value={values.date}
              onChange={(date) => set({ date })}
              disabled={isLocked}
            />
          </FormField>
          <FormField label="Started at" hint="Optional">
            <TextInput {...text("startedAt")} type="time" disabled={isLocked} />
          </FormField>
          <FormField label="How long" required hint="1:30, 90m or 1.5h">
            <TextInput {...text("length")} placeholder="1:30" disabled={isLocked} />
          </FormField>
        </>
      )}
      <FormField label="Hourly rate" hint={rateHint}>
        <TextInput {...text("rate")} inputMode="decimal" placeholder="85.00" disabled={isLocked} />
      </FormField>
      <div className="col-span-full mt-1">
        <ToggleRow
          checked={values.billable}
          onChange={(billable) => set({ billable })}
          label="Billable"
          hint="Billable time can be added to an invoice. Admin and prospecting time usually is not."
        />
      </div>
    </FieldGrid>
  );
}
