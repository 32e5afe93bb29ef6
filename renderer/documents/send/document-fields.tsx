import { FileText } from "lucide-react";
import { FromField } from "../../records/from-field.tsx";
import { buttonClass } from "../../ui/button.tsx";
import { FormField } from "../../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";
import { PdfDropZone, PdfPicker } from "../pdf/choose.tsx";
import type { SendState } from "./use-send.ts";

export function DocumentFields({ state }: { state: SendState }) {
  const { values, set, templates, site } = state;
  return (
    <>
      {values.isOneOff ? <OneOff state={state} /> : <TemplateSelect state={state} />}
      {(!values.isOneOff || templates.length > 0) && (
        <button
          type="button"
          onClick={() => state.switchTo(!values.isOneOff)}
          className="-mt-1 self-start rounded-sm font-medium text-second text-small underline underline-offset-4 hover:text-ink"
        >
          {values.isOneOff ? "Use a template instead" : "Or upload a one-off PDF instead"}
        </button>
      )}
      <FormField label="Title">
        <TextInput
          maxLength={160}
          value={values.title}
          onChange={({ target }) => set({ title: target.value })}
        />
      </FormField>
      <FormField label="Message in the email (optional)">
        <TextArea
          rows={2}
          maxLength={2_000}
          value={values.message}
          onChange={({ target }) => set({ message: target.value })}
        />
      </FormField>
      <FromField
        from={state.sender}
        also={
          site.reach === "everybody"
            ? "Reminders and the signed copy come from here too."
            : "The signed copy comes from here."
        }
      />
    </>
  );
}

const TemplateSelect = ({ state }: { state: SendState }) => (
  <SelectInput
    aria-label="Template"
    value={state.values.templateId}
    onChange={({ target }) => state.chooseTemplate(target.value)}
  >
    <option value="">Choose a template…</option>
    {state.templates.map(({ id, name }) => (
      <option key={id} value={id}>
        {name}
      </option>
    ))}
  </SelectInput>
);

function OneOff({ state }: { state: SendState }) {
  const { file, values, isChecking, chooseFile } = state;
  if (file) {
    return (
      <div className="flex flex-wrap items-center gap-2">
        <FileText size={16} className="text-second" />
        <span className="min-w-0 truncate font-medium">{file.name}</span>
        <span className="shrink-0 text-second">— place the fields below.</span>
        <PdfPicker
          disabled={isChecking}
          onChoose={chooseFile}
          className={buttonClass("default", "sm")}
        >
          Replace PDF
        </PdfPicker>
      </div>
    );
  }
  const hasLostFile = values.marks.fields.length > 0;
  return (
    <PdfDropZone
      title={hasLostFile ? "Choose the same PDF again" : "Upload the PDF to sign"}
      hint={
        hasLostFile
          ? "What you placed on it is still here."
          : "Drop it here, or click to choose a file."
      }
      isChecking={isChecking}
      onChoose={chooseFile}
    />
  );
}
