/** Edits the brief, which tells the receptionist all that she may say about the business. */
import { CircleCheck, TriangleAlert } from "lucide-react";
import { toast } from "sonner";
import type { FrontdeskBrief, FrontdeskBriefReply } from "../../../domain/api/frontdesk.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { SaveBar } from "../../settings/index.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { Callout, SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { BriefFields } from "./brief-fields.tsx";
import { useFrontdeskReload } from "./reload-cards.ts";

export function FrontdeskBriefEditor() {
  const load = useLoad(() => apiClient.frontdesk.briefGet(), []);
  useFrontdeskReload(load.reload);
  const reply = load.state === "loaded" ? load.value : null;
  const isNew = reply?.brief === null;
  return (
    <SettingsSection
      title="What Ilvy knows"
      note={isNew && `Starting from the ${reply.template.label} answers`}
    >
      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "failed" && (
        <Callout
          tone="danger"
          title="Could not load the brief"
          body={load.error}
          action={<SecondaryButton onClick={load.reload}>Try again</SecondaryButton>}
        />
      )}
      {load.state === "loaded" && (
        <Editor reply={load.value} onSaved={(next) => load.change(() => next)} />
      )}
    </SettingsSection>
  );
}

const startOf = ({ brief, template }: FrontdeskBriefReply): FrontdeskBrief =>
  brief ?? template.brief;

interface EditorProps {
  reply: FrontdeskBriefReply;
  onSaved: (reply: FrontdeskBriefReply) => void;
}

function Editor({ reply, onSaved }: EditorProps) {
  const { brief: stored, template, readiness } = reply;
  const form = useSharedForm({
    name: "frontdesk brief",
    start: startOf(reply),
    read: async () => startOf(await apiClient.frontdesk.briefGet()),
  });

  async function save() {
    try {
      const next = await form.save((brief) => ({ brief }), apiClient.frontdesk.briefSave, startOf);
      if (next) {
        onSaved(next);
        toast.success(
          next.readiness.ready
            ? "Saved. Ilvy is ready to answer."
            : "Saved. A few things are still missing.",
        );
      }
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save."));
    }
  }
  async function startOver() {
    const sure = await confirm({
      title: `Start over from the ${template.label} defaults?`,
      body: "What you typed here is replaced with the starting answers for your kind of business. Nothing is saved until you press Save.",
      confirmLabel: "Start over",
      danger: false,
    });
    if (sure) form.set(template.brief);
  }
  return (
    <form
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        if (!form.isSaving) void save();
      }}
    >
      <p className="mb-3 text-second">
        This is everything Ilvy knows about your business. What it says, she may say; what it
        doesn’t, she doesn’t know, and she takes a message instead of guessing. Every call reads it
        fresh, so a change here is live on the next call.
      </p>
      {stored && (
        <div className="mb-4">
          {readiness.ready ? (
            <Callout
              icon={CircleCheck}
              tone="info"
              title="Ilvy is ready to answer"
              body="Pick the number she answers above."
            />
          ) : (
            <Callout
              icon={TriangleAlert}
              title="Not ready to answer yet"
              body={
                <ul className="ml-4 list-disc">
                  {readiness.missing.map((item) => (
                    <li key={item}>{item}</li>
                  ))}
                </ul>
              }
            />
          )}
        </div>
      )}
      <BriefFields brief={form.values} hints={template.hints} set={form.set} />
      <SecondaryButton className="my-4" onClick={startOver}>
        Start over from defaults
      </SecondaryButton>
      <TheirChanges form={form} />
      <SaveBar
        isChanged={form.isDirty}
        disabled={stored !== null && !form.isDirty}
        saving={form.isSaving}
        onDiscard={() => form.set(form.start)}
      />
    </form>
  );
}
