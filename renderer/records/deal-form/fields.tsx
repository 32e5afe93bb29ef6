import type { ComponentProps } from "react";
import type { DealFields } from "../../../domain/api/deals.ts";
import { DateField } from "../../ui/date-time-field.tsx";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";
import { formatCents, homeCurrencyCode } from "../../ui/money.ts";
import { changedNote } from "../form/changed-meanwhile.ts";
import type { Form } from "../form/use-form.ts";
import { findCompanies, findContacts } from "../picks.ts";
import { stagesOf } from "../pipelines.ts";
import { RecordPicker } from "../record-picker.tsx";
import { TagInput } from "../tag-input.tsx";
import type { DealChoices } from "./dialog.tsx";
import { type DealValues, typedCents, withContact } from "./values.ts";

interface DealFormFieldsProps {
  form: Pick<Form<DealValues>, "values" | "set" | "origin">;
  choices: DealChoices;
  /** Values that others have saved meanwhile in fields that the user changed too. */
  theirs: Partial<DealFields>;
  contactError: boolean;
}

export function DealFormFields(props: DealFormFieldsProps) {
  const { form, choices, theirs, contactError } = props;
  const { values, set, origin } = form;
  const { stages, pipelines } = choices;
  const errorOf = (name: keyof DealFields) =>
    name in theirs && changedNote(name.endsWith("_id") ? null : theirs[name]);
  const theirStage = stages.find(({ id }) => id === theirs.stage_id);
  const text = (name: "title" | "value" | "notes" | "stage_id") => ({
    value: values[name],
    onChange: ({ target }: { target: { value: string } }) => set({ [name]: target.value }),
  });

  return (
    <FieldGrid>
      <FormField label="Title" required span error={errorOf("title")}>
        <TextInput {...text("title")} placeholder="Deal name" />
      </FormField>
      <FormField label="Stage" required error={theirStage && changedNote(theirStage.name)}>
        <SelectInput {...text("stage_id")}>
          {pipelines.length > 1 ? (
            pipelines.map((pipeline) => (
              <optgroup key={pipeline.id} label={pipeline.name}>
                <StageOptions stages={stagesOf(pipeline, stages, pipelines)} />
              </optgroup>
            ))
          ) : (
            <StageOptions stages={stages} />
          )}
        </SelectInput>
      </FormField>
      <FormField
        label={`Value (${homeCurrencyCode()})`}
        hint="Optional. In your account currency (Settings → Invoicing), e.g. 8500 or 8500.00."
        error={
          ("value_cents" in theirs && changedNote(formatCents(theirs.value_cents))) ||
          (typedCents(values.value) === null && "Not an amount such as 8500.00")
        }
      >
        <AmountInput
          {...text("value")}
          onBlur={() => {
            const cents = typedCents(values.value);
            // Shows how the amount was understood before it is saved.
            if (cents) set({ value: String(cents / 100) });
          }}
        />
      </FormField>
      <FormField
        label="Contact"
        required={!origin}
        hint="Link this deal to a contact. Company auto-fills from their record."
        error={contactError ? "Contact is required." : errorOf("contact_id")}
      >
        <RecordPicker
          value={values.contact}
          onChange={(contact) => set(withContact(contact, values.company))}
          find={findContacts}
          onAdd={(name) => set({ contact: { id: "", name } })}
          placeholder="Search contacts…"
        />
      </FormField>
      <FormField
        label="Company"
        hint="Optional. Auto-fills from contact's company if blank."
        error={errorOf("company_id")}
      >
        <RecordPicker
          value={values.company}
          onChange={(company) => set({ company })}
          find={findCompanies}
          onAdd={(name) => set({ company: { id: "", name } })}
          square
          placeholder="Search companies…"
        />
      </FormField>
      <FormField
        label="Close date"
        span
        hint="Optional target close date."
        error={errorOf("close_date")}
      >
        <DateField value={values.close_date} onChange={(close_date) => set({ close_date })} />
      </FormField>
      <FormField label="Tags" span hint="Optional. Pick tags, or type a new one and press Enter.">
        <TagInput
          allTags={values.tags}
          value={values.tags}
          onChange={(tags) =>
            set({ tags: tags.map((tag) => ({ ...tag, color: tag.color ?? "" })) })
          }
          typed={values.typedTag}
          onQueryChange={(typed) => set({ typedTag: typed.trimStart() })}
        />
      </FormField>
      <FormField label="Notes" span error={errorOf("notes")}>
        <TextArea {...text("notes")} rows={3} placeholder="Any notes about this deal…" />
      </FormField>
    </FieldGrid>
  );
}

const AmountInput = (input: ComponentProps<"input">) => (
  <span className="relative block">
    <span
      aria-hidden="true"
      className="pointer-events-none absolute inset-y-0 left-2.75 flex items-center text-muted"
    >
      {homeCurrencyCode()}
    </span>
    <TextInput {...input} inputMode="decimal" placeholder="0.00" className="pl-12 tabular-nums" />
  </span>
);

const StageOptions = ({ stages }: { stages: DealChoices["stages"] }) =>
  stages.map(({ id, name }) => (
    <option key={id} value={id}>
      {name}
    </option>
  ));
