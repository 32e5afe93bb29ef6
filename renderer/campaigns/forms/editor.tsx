import { Trash2 } from "lucide-react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import type {
  FormSubmission,
  LeadForm,
  LeadFormFields,
} from "../../../domain/api/campaigns/forms.ts";
import type { ContactStatusRecord } from "../../../domain/api/deals.ts";
import { onlyChanges } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { type SharedForm, useSharedForm } from "../../records/form/use-shared-form.ts";
import { EditorSheet, PaperHead, TitleInput } from "../../records/page/paper-head.tsx";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { AfterSubmit } from "./after-submit.tsx";
import { Appearance } from "./appearance.tsx";
import { FieldsCard } from "./fields-card.tsx";
import { FormSide } from "./side.tsx";

const FORMS = { to: "/campaigns/forms", label: "Forms" };

const fieldsOf = (form: LeadForm): LeadFormFields => {
  const { id: _, url: _url, reach: _reach, updated_at: _at, ...fields } = form;
  return fields;
};

interface FormEditorProps {
  stored: LeadForm;
  submissions: readonly FormSubmission[];
  statuses: readonly ContactStatusRecord[];
}

export function FormEditor({ stored, submissions, statuses }: FormEditorProps) {
  const { id } = stored;
  const form = useSharedForm({
    name: `lead form ${id}`,
    start: fieldsOf(stored),
    read: async () => fieldsOf((await apiClient.forms.get(id)).form),
  });
  const { values, set } = form;

  async function save() {
    try {
      const saved = await form.save(
        (values) => values,
        (change) => apiClient.forms.update(id, onlyChanges(change)),
        (reply) => fieldsOf(reply.form),
      );
      if (saved) toast.success("Form saved");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save."));
    }
  }

  return (
    <EditorSheet onSaveKey={form.isDirty && !form.isSaving && save}>
      <PaperHead
        back={FORMS}
        title={
          <TitleInput
            aria-label="Form name"
            title="For your Forms list. The person filling it in never sees it."
            placeholder="Form name"
            value={values.name}
            onChange={({ target }) => set({ name: target.value })}
          />
        }
        actions={
          <>
            <DeleteButton id={id} form={form} />
            <PrimaryButton
              type="button"
              title="Ctrl+S"
              disabled={!form.isDirty}
              loading={form.isSaving}
              onClick={save}
            >
              {form.isDirty ? "Save" : "Saved"}
            </PrimaryButton>
          </>
        }
      />
      <div className="grid min-h-0 flex-1 grid-cols-[minmax(0,1fr)_clamp(340px,38%,440px)] max-lg:block max-lg:overflow-y-auto">
        <div className="flex flex-col gap-4 overflow-y-auto px-(--content-inset) py-5 max-lg:overflow-visible">
          <TheirChanges form={form} />
          <Card title="Page">
            <div className="flex flex-col gap-3 px-4 pb-4">
              <FormField label="Heading">
                <TextInput
                  maxLength={300}
                  value={values.title}
                  onChange={({ target }) => set({ title: target.value })}
                />
              </FormField>
              <FormField
                label="Intro"
                hint="Formatting: **bold**, a line starting with “- ” for a bullet, and web addresses become links."
              >
                <TextArea
                  rows={5}
                  maxLength={5_000}
                  value={values.intro}
                  onChange={({ target }) => set({ intro: target.value })}
                />
              </FormField>
            </div>
          </Card>
          <FieldsCard fields={values.fields} url={stored.url} onChange={set} />
          <Appearance style={values.style} onChange={(style) => set({ style })} />
          <AfterSubmit form={form} statuses={statuses} />
        </div>
        <FormSide
          form={stored}
          draft={values}
          isChanged={form.isDirty}
          fields={form.start.fields}
          submissions={submissions}
        />
      </div>
    </EditorSheet>
  );
}

function DeleteButton({ id, form }: { id: string; form: SharedForm<LeadFormFields> }) {
  const navigate = useNavigate();
  async function remove() {
    const isSure = await confirm({
      title: `Delete "${form.start.name}"?`,
      body: "Its link stops working. Contacts and notes it already created stay.",
      confirmLabel: "Delete",
    });
    if (!isSure) return;
    try {
      await apiClient.forms.delete(id);
      form.finish();
      navigate(FORMS.to);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not delete."));
    }
  }
  return (
    <SecondaryButton danger icon={Trash2} onClick={remove}>
      Delete
    </SecondaryButton>
  );
}
