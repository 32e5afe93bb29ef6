import { useState } from "react";
import type { LeadFormFields } from "../../../domain/api/campaigns/forms.ts";
import type { ContactStatusRecord } from "../../../domain/api/deals.ts";
import type { Form } from "../../records/form/use-form.ts";
import { Card } from "../../ui/card.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { FormField } from "../../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";

interface AfterSubmitProps {
  form: Pick<Form<LeadFormFields>, "values" | "start" | "set">;
  statuses: readonly ContactStatusRecord[];
}

export function AfterSubmit({ form, statuses }: AfterSubmitProps) {
  const { values, set } = form;
  const defaultStatus = statuses.find(({ is_default }) => is_default);
  return (
    <Card title="After someone submits">
      <div className="flex flex-col gap-3 px-4 pb-4">
        <FormField label="Button text">
          <TextInput
            maxLength={100}
            value={values.submit_label}
            onChange={({ target }) => set({ submit_label: target.value })}
          />
        </FormField>
        <FormField label="Thank-you message">
          <TextArea
            rows={2}
            maxLength={2_000}
            value={values.success_message}
            onChange={({ target }) => set({ success_message: target.value })}
          />
        </FormField>
        <FormField
          label="Or send them to a page"
          hint="Optional, e.g. a thank-you page on your own website. Leave it blank to show the thank-you message."
        >
          <TextInput
            type="url"
            placeholder="https://"
            value={values.redirect_url}
            onChange={({ target }) => set({ redirect_url: target.value })}
          />
        </FormField>
        {statuses.length > 0 && (
          <FormField
            label="Status"
            hint="What the people who fill it in become. Contacts you already have keep theirs unless you tick the box."
          >
            <SelectInput
              value={values.status_id}
              onChange={({ target }) =>
                set({
                  status_id: target.value,
                  ...(target.value === "" && { status_existing: false }),
                })
              }
            >
              <option value="">
                {defaultStatus
                  ? `New contacts get the default (${defaultStatus.name})`
                  : "New contacts get no status"}
              </option>
              {statuses.map(({ id, name }) => (
                <option key={id} value={id}>
                  {name}
                </option>
              ))}
            </SelectInput>
          </FormField>
        )}
        {values.status_id && (
          <Checkbox
            label="Also apply it when someone already in my contacts fills it in"
            checked={values.status_existing}
            onChange={(status_existing) => set({ status_existing })}
          />
        )}
        <Tags form={form} />
        <Checkbox
          label="Create a follow-up task, due in an hour"
          checked={values.create_task}
          onChange={(create_task) => set({ create_task })}
        />
      </div>
    </Card>
  );
}

function Tags({ form: { values, start, set } }: Pick<AfterSubmitProps, "form">) {
  const [text, setText] = useState(values.tags.join(", "));
  function type(typed: string) {
    setText(typed);
    const names = typed.split(",").map((name) => name.trim());
    // A stored tag may contain a comma, so unchanged text keeps the stored tags.
    const isStored = typed === start.tags.join(", ");
    set({ tags: isStored ? start.tags : names.filter(Boolean) });
  }
  return (
    <FormField label="Tag the contact with" hint="Separate tags with commas.">
      <TextInput value={text} onChange={({ target }) => type(target.value)} />
    </FormField>
  );
}
