import type { TaskBefore, TaskWords } from "../../../domain/api/tasks.ts";
import { changedNote } from "../../records/form/changed-meanwhile.ts";
import { findCompanies, findContacts } from "../../records/picks.ts";
import { RecordPicker } from "../../records/record-picker.tsx";
import { Checkbox, Radio, SegmentedControl } from "../../ui/choice.tsx";
import { DateTimeField } from "../../ui/date-time-field.tsx";
import { dateInWords, isWholeDay } from "../../ui/dates.ts";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { KindDot } from "../kind-dot.tsx";
import { TASK_KIND_HINTS, TASK_KIND_LABELS, TASK_KINDS } from "../kinds.ts";
import { BusyNote } from "./busy-note.tsx";
import { ColourSwatchPicker } from "./colour-picker.tsx";
import { ReminderField } from "./reminder-field.tsx";
import { RepeatFields } from "./repeat-fields.tsx";
import { type Problems, type TaskValues, withEnd } from "./values.ts";

/** The dates of a series that a change applies to. */
export type ChangeScope = "this" | "future";

interface TaskFormFieldsProps {
  values: TaskValues;
  set: (change: Partial<TaskValues>) => void;
  problems: Problems;
  /** The present values of fields that somebody else has changed in the meantime. */
  theirs: TaskBefore;
  /** Missing for a new task. */
  id?: string;
  lockContact?: boolean;
  saving: boolean;
  /** Only for a date of a series. `isForAll` is true if the change can't apply to this date alone. */
  scope?: { value: ChangeScope; onChange: (scope: ChangeScope) => void; isForAll: boolean };
}

const momentInWords = (time: string) =>
  dateInWords(time, { dateStyle: "medium", ...(!isWholeDay(time) && { timeStyle: "short" }) });

const TITLE_EXAMPLES = {
  task: "What needs to happen?",
  event: "e.g. Team sync",
  meeting: "e.g. Coffee with Sam",
};

export function TaskFormFields(props: TaskFormFieldsProps) {
  const { values, set, problems, theirs, id, lockContact, saving, scope } = props;
  const { kind, due } = values;
  const isNew = !id;
  const isTask = kind === "task";
  const text = (name: "title" | "location" | "notes") => ({
    value: values[name],
    onChange: ({ target }: { target: { value: string } }) => set({ [name]: target.value }),
  });

  const errorOf = (name: keyof TaskWords) => name in theirs && changedNote(theirs[name]);

  return (
    <FieldGrid>
      {isNew && (
        <FormField label="Type" span>
          <SegmentedControl
            aria-label="Type"
            value={kind}
            onChange={(next) => set(withEnd(values, { kind: next }))}
            options={TASK_KINDS.map((kindOption) => ({
              value: kindOption,
              label: (
                <span title={TASK_KIND_HINTS[kindOption]} className="flex items-center gap-2">
                  <KindDot kind={kindOption} />
                  {TASK_KIND_LABELS[kindOption]}
                </span>
              ),
            }))}
          />
        </FormField>
      )}
      <FormField label="Title" required span error={errorOf("title")}>
        <TextInput {...text("title")} placeholder={TITLE_EXAMPLES[kind]} />
      </FormField>
      <FormField
        label={isTask ? "Due date" : "Starts"}
        error={"due_at" in theirs && changedNote(theirs.due_at && momentInWords(theirs.due_at))}
      >
        <DateTimeField value={due} onChange={(next) => set(withEnd(values, { due: next }))} />
      </FormField>
      {!isTask && (
        <FormField label="Ends" error={problems.end} hint={!due && "Pick a start time first"}>
          <DateTimeField
            value={values.end}
            onChange={(end) => set({ end })}
            disabled={!due}
            start={due}
            // If the start has a time, the end needs one, too. A day alone would mean its midnight.
            needsTime={due !== null && !isWholeDay(due)}
            placeholder={!due ? "—" : isWholeDay(due) ? "The same day" : "1 hour after start"}
          />
        </FormField>
      )}
      {kind === "event" && <BusyNote id={id} />}
      {kind === "meeting" && (
        <FormField
          label="Location"
          span
          hint="Address, room, video link — anything that tells you where."
          error={errorOf("location")}
        >
          <TextInput
            {...text("location")}
            placeholder="e.g. 12 Harbour Row, or a video meeting link"
          />
        </FormField>
      )}
      {kind === "meeting" && isNew && (
        <ReminderField value={values.reminders} onChange={(reminders) => set({ reminders })} />
      )}
      <RepeatFields values={values} set={set} endError={problems.repeatEnd} />
      {scope && (
        <FormField
          span
          hint={
            scope.isForAll
              ? "A change to the repeat counts from this date on."
              : "This task is part of a recurring series."
          }
        >
          <fieldset className="flex flex-wrap gap-x-5 gap-y-2">
            <legend className="mb-1 font-medium text-second text-small">Apply to</legend>
            {!scope.isForAll && (
              <Radio
                name="scope"
                label="This task only"
                checked={scope.value === "this"}
                onChoose={() => scope.onChange("this")}
              />
            )}
            <Radio
              name="scope"
              label="This and all future"
              checked={scope.value === "future"}
              onChoose={() => scope.onChange("future")}
            />
          </fieldset>
        </FormField>
      )}
      <FormField label="Priority">
        <Checkbox
          checked={values.priority}
          onChange={(priority) => set({ priority })}
          label="Mark as priority"
          className="py-1.5"
        />
      </FormField>
      <FormField label="Colour">
        <ColourSwatchPicker
          value={values.colour}
          kind={kind}
          onChange={(colour) => set({ colour })}
          disabled={saving}
        />
      </FormField>
      {!lockContact && (
        <FormField label="Contact" hint={`Optional — link this ${kind} to a contact.`}>
          <RecordPicker
            value={values.contact}
            onChange={(contact) => set({ contact })}
            find={findContacts}
            placeholder="Search contacts…"
          />
        </FormField>
      )}
      <FormField
        label="Company"
        span={lockContact}
        hint={`Optional — link this ${kind} to a company.`}
      >
        <RecordPicker
          value={values.company}
          onChange={(company) => set({ company })}
          find={findCompanies}
          square
          placeholder="Search companies…"
        />
      </FormField>
      <FormField label="Notes" span error={errorOf("notes")}>
        <TextArea {...text("notes")} rows={3} placeholder={`Any notes about this ${kind}…`} />
      </FormField>
    </FieldGrid>
  );
}
