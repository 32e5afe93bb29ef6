import { ScrollText } from "lucide-react";
import { useState } from "react";
import type { AgentScript, IlvyPlaybook, IlvyPlaybookBody } from "../../../domain/api/frontdesk.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { FormDialog } from "../../ui/form-dialog.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";

interface PlaybookDialogProps {
  /** Null to create a playbook. */
  playbook: IlvyPlaybook | null;
  takenKeys: readonly string[];
  onSaved: () => void;
  onClose: () => void;
}

export function PlaybookDialog({ playbook, takenKeys, onSaved, onClose }: PlaybookDialogProps) {
  const { createPlaybook, getPlaybook, upsertPlaybook } = apiClient.ilvy;
  const form = useSharedForm({
    name: `playbook ${playbook?.key ?? "new"}`,
    start: valuesOf(playbook),
    read: playbook ? async () => valuesOf(await getPlaybook(playbook.key)) : undefined,
  });
  const { values, set } = form;
  const [problem, setProblem] = useState<string | null>(null);
  const close = () => {
    form.finish();
    onClose();
  };

  async function save() {
    setProblem(null);
    try {
      const saved = await form.save(
        (values) => bodyOf(values, playbook),
        ({ before, ...body }) =>
          playbook
            ? upsertPlaybook({ ...body, before })
            : createPlaybook({ ...body, key: keyFor(body.name, takenKeys) }),
      );
      if (!saved) return;
      onSaved();
      close();
    } catch (failure) {
      setProblem(cleanErrorMessage(failure, "Could not save."));
    }
  }
  return (
    <FormDialog
      icon={ScrollText}
      title={playbook ? "Edit playbook" : "New playbook"}
      about={[]}
      submit="Save"
      canSubmit={values.name.trim() !== ""}
      isSaving={form.isSaving}
      problem={problem}
      onClose={close}
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      <FormField label="Name">
        <TextInput
          maxLength={200}
          placeholder="Quote follow-up"
          value={values.name}
          onChange={({ target }) => set({ name: target.value })}
        />
      </FormField>
      <FormField label="What the call is for">
        <TextArea
          placeholder="Find out whether they have read the quote, and what is still open."
          value={values.call_goal}
          onChange={({ target }) => set({ call_goal: target.value })}
        />
      </FormField>
      <FormField label="What she asks" hint="One question a line.">
        <TextArea
          placeholder="When would the work suit you?"
          value={values.questions}
          onChange={({ target }) => set({ questions: target.value })}
        />
      </FormField>
      <FormField label="Anything else she should know for these calls">
        <TextArea value={values.more} onChange={({ target }) => set({ more: target.value })} />
      </FormField>
      <TheirChanges form={form} />
    </FormDialog>
  );
}

const valuesOf = (playbook: IlvyPlaybook | null) => ({
  name: playbook?.name ?? "",
  call_goal: playbook?.call_goal ?? "",
  questions: (playbook?.config.pre_qual_questions ?? []).join("\n"),
  more: playbook?.config.custom_prompt_additions ?? "",
});

/** Keeps the fields of the playbook that the form doesn't show. */
function bodyOf(
  { questions, more, ...fields }: ReturnType<typeof valuesOf>,
  playbook: IlvyPlaybook | null,
): IlvyPlaybookBody {
  const { purpose, is_default, enabled, is_inbound_default } = playbook ?? {};
  const { ai_disclosure_enabled, ai_disclosure_text, post_call_crm_updates_enabled } =
    playbook ?? {};
  return {
    key: playbook?.key ?? "",
    ...{ purpose, is_default, enabled, is_inbound_default },
    ...{ ai_disclosure_enabled, ai_disclosure_text, post_call_crm_updates_enabled },
    ...fields,
    config: {
      ...(playbook?.config as AgentScript),
      pre_qual_questions: questions.split("\n").filter((line) => line.trim()),
      custom_prompt_additions: more.trim() || null,
    },
  };
}

/** Turns "Quote follow-up" into "quote_follow_up". Calls store this key, so it never changes. */
function keyFor(name: string, takenKeys: readonly string[]): string {
  const words = name
    .normalize("NFKD")
    .toLowerCase()
    .match(/[a-z0-9]+/g) ?? ["playbook"];
  const base = words.join("_").slice(0, 90);
  let key = base;
  for (let n = 2; takenKeys.includes(key); n++) key = `${base}_${n}`;
  return key;
}
