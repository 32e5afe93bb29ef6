import { useCallback, useMemo, useState } from "react";
import { toast } from "sonner";
import type { WorkflowDefinition, WorkflowSummary } from "../../../domain/api/workflows.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { useForm } from "../../records/form/use-form.ts";
import { EditorSheet } from "../../records/page/paper-head.tsx";
import { useWayBack } from "../../records/page/way-back.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField, FormNotice } from "../../ui/form.tsx";
import { holdUnclearText } from "../../ui/held-form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { WorkflowsHeader } from "../header.tsx";
import { WorkflowStepList } from "../steps/list.tsx";
import type { EditSteps } from "../steps/steps.ts";
import { TriggerCard } from "../trigger/card.tsx";
import {
  definitionOf,
  faultOf,
  type Theirs,
  theirsIn,
  updateOf,
  type WorkflowDraft,
} from "./draft.ts";
import { EditorContextProvider } from "./editor-context.ts";

interface WorkflowEditorProps {
  /** The name under which unsaved changes are kept. */
  name: string;
  start: WorkflowDraft;
  /** Null for a new workflow. */
  stored: WorkflowSummary | null;
}

export function WorkflowEditor({ name, start, stored }: WorkflowEditorProps) {
  const form = useForm<WorkflowDraft, WorkflowSummary | null>({ name, start, origin: stored });
  const { values: draft, set, origin } = form;
  const { go } = useWayBack("/workflows");
  const [isSaving, setSaving] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const [theirs, setTheirs] = useState<Theirs | null>(null);
  const context = useEditorContextValue(draft, hasFailed && draft.is_active);
  const editSteps = useCallback<EditSteps>(
    (change) => set(({ steps }) => ({ steps: change(steps) })),
    [set],
  );
  const canSave = !isSaving && draft.name.trim() !== "" && draft.steps.length > 0;

  async function save() {
    if (holdUnclearText()) return;
    const fault = faultOf(draft);
    if (fault) return void toast.error(fault);
    setSaving(true);
    try {
      if (origin) await apiClient.workflows.update(origin.id, updateOf(draft, form.start, origin));
      else await apiClient.workflows.create(definitionOf(draft));
      toast.success(stored ? "Workflow saved" : "Workflow created");
      form.finish();
      go();
    } catch (failure) {
      const present = changedMeanwhile<Partial<WorkflowDefinition>>(failure);
      if (present && origin) {
        setTheirs(theirsIn(present));
        form.setOrigin({ ...origin, ...present } as WorkflowSummary);
      } else {
        toast.error(cleanErrorMessage(failure, "Save failed"));
        setFailed(true);
      }
      setSaving(false);
    }
  }

  return (
    <EditorContextProvider value={context}>
      <EditorSheet onSaveKey={canSave && save}>
        <div className="min-h-0 flex-1 overflow-y-auto px-(--content-inset) pt-5 pb-8">
          <WorkflowsHeader />
          {theirs && (
            <div className="mt-4">
              <FormNotice tone="danger">
                Somebody else has changed {theirs.words} meanwhile. Save again to keep yours, or{" "}
                <button
                  type="button"
                  onClick={() => {
                    set(theirs.values);
                    setTheirs(null);
                  }}
                  className="font-medium underline"
                >
                  take theirs
                </button>
                .
              </FormNotice>
            </div>
          )}
          {stored && stored.paused_runs > 0 && (
            <div className="mt-4">
              <FormNotice tone="warn">{waitingNote(stored.paused_runs)}</FormNotice>
            </div>
          )}
          <div className="mt-4 grid grid-cols-[360px_minmax(0,1fr)] gap-x-8 gap-y-4 max-xl:grid-cols-2 max-xl:gap-x-4 max-md:grid-cols-1">
            <FormField label="Workflow name">
              <TextInput
                autoFocus={!stored}
                maxLength={200}
                placeholder="e.g. Auto-tag new contacts as leads"
                value={draft.name}
                onChange={({ target }) => set({ name: target.value })}
              />
            </FormField>
            <FormField label="Description (optional)">
              <TextInput
                placeholder="What does this workflow do?"
                value={draft.description}
                onChange={({ target }) => set({ description: target.value })}
              />
            </FormField>
            <div className="relative max-xl:col-span-full">
              <TriggerCard draft={draft} onChange={set} />
              <Arrow />
            </div>
            <div className="min-w-0 max-xl:col-span-full">
              <WorkflowStepList isStored={stored !== null} steps={draft.steps} edit={editSteps} />
            </div>
          </div>
        </div>
        <footer
          data-footer
          className="flex min-h-14.5 shrink-0 flex-wrap items-center gap-2 border-line border-t px-(--content-inset) py-2"
        >
          <Checkbox
            checked={draft.is_active}
            onChange={(is_active) => set({ is_active })}
            label="Active (fires immediately when saved)"
            className="mr-auto"
          />
          <SecondaryButton
            disabled={isSaving}
            onClick={async () => (await form.mayClose()) && go()}
          >
            Cancel
          </SecondaryButton>
          <PrimaryButton
            type="button"
            title="Ctrl+S"
            disabled={!canSave}
            loading={isSaving}
            onClick={save}
          >
            {stored ? "Save changes" : "Create workflow"}
          </PrimaryButton>
        </footer>
      </EditorSheet>
    </EditorContextProvider>
  );
}

/** If fields or tags can't be loaded, users can still type them. */
function useEditorContextValue(
  { trigger_type, trigger_event }: WorkflowDraft,
  showsMissing: boolean,
) {
  const event = trigger_type === "entity_event" ? trigger_event : null;
  const record = /^(deal|company)\./.exec(event ?? "")?.[1];
  const ofRecord = useLoad(
    async () => (record ? await apiClient.customFields.list(record) : NONE),
    [record],
  );
  const recordFields = ofRecord.state === "loaded" ? ofRecord.value : NONE;
  const fields = useLoad(() => apiClient.customFields.list("contact"), []);
  const tags = useLoad(async () => (await apiClient.tags.list()).map(({ name }) => name), []);
  const ownFields = fields.state === "loaded" ? fields.value : NONE;
  const tagNames = tags.state === "loaded" ? tags.value : NONE;
  return useMemo(
    () => ({ event, recordFields, ownFields, tags: tagNames, showsMissing }),
    [event, recordFields, ownFields, tagNames, showsMissing],
  );
}

const NONE: never[] = [];

const waitingNote = (runs: number) =>
  `${countOf(runs, "run is", "runs are")} waiting on a delay step. Remove the step it is waiting on (or move it into a branch) and that run fails when it resumes; reorder the steps and it carries on with whatever then follows that step. Pause the workflow first if you would rather it did not run at all.`;

const Arrow = () => (
  <svg
    aria-hidden="true"
    viewBox="0 0 32 8"
    className="absolute top-5 left-full h-2 w-8 text-edge-strong max-xl:hidden"
  >
    <path d="M0 4H28M24.5 .5 28 4l-3.5 3.5" fill="none" stroke="currentColor" />
  </svg>
);
