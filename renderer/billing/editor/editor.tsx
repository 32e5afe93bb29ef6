import type { KeyboardEvent } from "react";
import { useRef } from "react";
import { changedNote } from "../../records/form/changed-meanwhile.ts";
import { BackLink } from "../../records/page/back-link.tsx";
import { useRetry } from "../../records/page-states.tsx";
import { joinLabels } from "../../records/partial-load.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { FormField } from "../../ui/form.tsx";
import { holdUnclearText } from "../../ui/held-form.tsx";
import { TextArea } from "../../ui/input.tsx";
import { Band, PageHeader } from "../../ui/page.tsx";
import { isSaveKey } from "../../ui/shortcut.ts";
import { type DocumentKind, listOf } from "../kinds.ts";
import { HeadFields } from "./head-fields.tsx";
import { Lines } from "./lines.tsx";
import { INVOICE_DEFAULTS, SAVED_TAXES, type Setup } from "./setup.ts";
import { TotalsPanel } from "./totals-panel.tsx";
import { type EditorState, useEditor } from "./use-editor.ts";
import { paymentDaysOf } from "./values.ts";

interface EditorProps {
  kind: DocumentKind;
  name: string;
  setup: Setup;
  onRetry: () => void;
}

export function Editor({ kind, name, setup, onRetry }: EditorProps) {
  const editor = useEditor(kind, name, setup);
  const { isSaving, problem } = editor;
  const page = useRef<HTMLDivElement>(null);

  async function save(andIssue: boolean) {
    if (isSaving || holdUnclearText() || (await editor.save(andIssue))) return;
    page.current?.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus();
  }
  function saveByKey(event: KeyboardEvent) {
    if (!isSaveKey(event)) return;
    event.preventDefault();
    void save(false);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the key is a second way to a button
    <div ref={page} onKeyDown={saveByKey} className="@container flex flex-col">
      <div className="px-(--content-inset) pt-5 pb-5">
        <BackLink {...listOf(kind)} />
        <div className="mt-2">
          <PageHeader
            title={setup.draft ? "Edit draft" : `New ${kind}`}
            sub="Drafts have no number and can be changed freely. Issuing allocates the number and freezes the amounts."
            actions={
              <>
                <SecondaryButton title="Ctrl+S" disabled={isSaving} onClick={() => save(false)}>
                  {isSaving ? "Saving…" : "Save draft"}
                </SecondaryButton>
                <PrimaryButton type="button" disabled={isSaving} onClick={() => save(true)}>
                  Save and issue
                </PrimaryButton>
              </>
            }
          />
        </div>
      </div>
      {problem && (
        <div className="mb-5 border-line border-t">
          <Band tone="danger">{problem}</Band>
        </div>
      )}
      <LoadFailures kind={kind} setup={setup} onRetry={onRetry} />
      <HeadFields editor={editor} />
      <Lines editor={editor} />
      <div className="flex gap-x-10 gap-y-6 px-(--content-inset) pt-4 pb-10 max-lg:flex-col">
        <NotesAndTerms editor={editor} />
        <TotalsPanel editor={editor} />
      </div>
    </div>
  );
}

interface LoadFailuresProps {
  kind: DocumentKind;
  setup: Setup;
  onRetry: () => void;
}

function LoadFailures({ kind, setup: { failed, draft }, onRetry }: LoadFailuresProps) {
  useRetry(failed.length > 0, onRetry);
  if (failed.length === 0) return null;
  const lacksDefaults = failed.some((label) => [INVOICE_DEFAULTS, SAVED_TAXES].includes(label));
  return (
    <div className="mb-5 border-line border-t">
      <Band tone="danger">
        <span className="min-w-0 flex-1">
          Couldn't load {joinLabels(failed)}.
          {!draft &&
            lacksDefaults &&
            ` This ${kind} did not get your usual currency, terms or tax. Check them before you save.`}
        </span>
        <button type="button" onClick={onRetry} className="font-medium underline">
          Try again
        </button>
      </Band>
    </div>
  );
}

function NotesAndTerms({ editor }: { editor: EditorState }) {
  const { kind, values, edit, theirs } = editor;
  const terms = paymentDaysOf(values) ?? 0;
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-4">
      <FormField
        label="Notes to the customer"
        hint={`Appears on the ${kind}.`}
        error={theirs.notes !== undefined && changedNote(theirs.notes)}
      >
        <TextArea
          value={values.notes}
          placeholder="Thanks for your business."
          onChange={({ target }) => edit({ notes: target.value })}
        />
      </FormField>
      <FormField
        label="Terms and conditions"
        error={theirs.conditions !== undefined && changedNote(theirs.conditions)}
      >
        <TextArea
          value={values.conditions}
          placeholder={terms > 0 ? `Payment due within ${terms} days.` : "Payment due on receipt."}
          onChange={({ target }) => edit({ conditions: target.value })}
        />
      </FormField>
    </div>
  );
}
