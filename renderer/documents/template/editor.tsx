import { FilePlus2, Send, Trash2 } from "lucide-react";
import { useId } from "react";
import { useNavigate } from "react-router";
import { changedNote } from "../../records/form/changed-meanwhile.ts";
import { ToolbarButton } from "../../records/list/buttons.tsx";
import { EditorSheet, PaperHead, TitleInput } from "../../records/page/paper-head.tsx";
import { buttonClass, PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { TextArea } from "../../ui/input.tsx";
import { Band } from "../../ui/page.tsx";
import { FieldDesk, SigningFieldEditor } from "../fields/editor.tsx";
import { PdfDropZone, PdfPicker } from "../pdf/choose.tsx";
import { type StoredTemplate, type TemplateState, useTemplate } from "./use-template.ts";

export const TEMPLATES = { to: "/documents?tab=templates", label: "Templates" };

export function TemplateEditor({ stored }: { stored: StoredTemplate | null }) {
  const template = useTemplate(stored);
  const { values, set, pdf, theirs } = template;
  const messageId = useId();
  return (
    <EditorSheet onSaveKey={pdf && !template.isSaving && template.save}>
      <PaperHead
        back={TEMPLATES}
        title={
          <TitleInput
            aria-label="Template name"
            value={values.name}
            placeholder="Template name, e.g. Consent form"
            onChange={({ target }) => set({ name: target.value })}
          />
        }
        facts={theirs.name !== undefined && changedNote(theirs.name)}
        actions={<Actions template={template} />}
      />
      {template.problem && <Band tone="danger">{template.problem}</Band>}
      {theirs.marks && (
        <Band>
          <span role="alert">
            Somebody else has changed the signers and fields meanwhile. Save again to keep yours, or{" "}
            <button
              type="button"
              onClick={() => template.takeTheirs("marks")}
              className="font-medium underline"
            >
              take theirs
            </button>
            .
          </span>
        </Band>
      )}
      {template.dropped.length > 0 && (
        <Band>
          <span className="text-warning">
            No longer there, since the new file is shorter: {template.dropped.join(", ")}.
          </span>
        </Band>
      )}
      {pdf ? (
        <FieldDesk>
          <div className="flex border-line border-b max-md:flex-col">
            <label
              htmlFor={messageId}
              className="w-85 shrink-0 px-(--content-inset) pt-4.5 font-medium text-second text-small max-md:w-full max-lg:w-70"
            >
              Message in the email (optional)
            </label>
            <div className="flex-1 px-(--content-inset) py-3">
              <TextArea
                id={messageId}
                rows={2}
                maxLength={2_000}
                value={values.message}
                placeholder="e.g. Please read and sign this before our first session."
                onChange={({ target }) => set({ message: target.value })}
                className="mx-auto block min-h-13! max-w-205"
              />
              {theirs.message !== undefined && (
                <p className="text-danger text-small">{changedNote(theirs.message)}</p>
              )}
            </div>
          </div>
          <SigningFieldEditor
            pdf={pdf}
            pages={template.pages}
            marks={values.marks}
            onChange={(marks) => set({ marks })}
          />
        </FieldDesk>
      ) : (
        <div className="mx-auto w-full max-w-160 px-(--content-inset) py-10">
          <PdfDropZone
            title={template.lostFile ? "Choose the same PDF again" : "Upload your form as a PDF"}
            hint={
              template.lostFile
                ? "What you wrote and placed on it is still here."
                : "Drop it here, or click to choose a file. A consent form, intake form, agreement — up to 10 MB. Word document? Save it as a PDF first."
            }
            isChecking={template.isSaving}
            onChoose={template.choose}
          />
        </div>
      )}
    </EditorSheet>
  );
}

function Actions({ template }: { template: TemplateState }) {
  const { id, pdf, values, isSaving } = template;
  const navigate = useNavigate();
  async function remove() {
    const isSure = await confirm({
      title: `Delete "${values.name}"?`,
      body: "Documents already sent from it are kept, signed copies included.",
      confirmLabel: "Delete",
    });
    if (isSure) await template.remove();
  }
  return (
    <>
      {id && (
        <SecondaryButton
          danger
          icon={Trash2}
          title="Delete this template"
          disabled={isSaving}
          onClick={remove}
        >
          <span className="max-xl:sr-only">Delete</span>
        </SecondaryButton>
      )}
      {pdf && (
        <PdfPicker
          title="Upload a new version of the form. Signers and fields are kept; documents already sent keep their own copy."
          disabled={isSaving}
          onChoose={id ? template.replace : template.choose}
          className={buttonClass()}
        >
          <FilePlus2 size={14} className="text-second" />
          <span className="max-xl:sr-only">Replace PDF</span>
        </PdfPicker>
      )}
      {id && (
        <ToolbarButton
          icon={Send}
          title="Send it to somebody"
          onClick={() => navigate(`/documents/send?template=${id}`)}
        >
          Send
        </ToolbarButton>
      )}
      <PrimaryButton
        type="button"
        title="Ctrl+S"
        disabled={!pdf}
        loading={isSaving && pdf !== null}
        onClick={template.save}
      >
        Save template
      </PrimaryButton>
    </>
  );
}
