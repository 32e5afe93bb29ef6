/** Lets the receptionist call a contact. */
import { ConciergeBell } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../api/client.ts";
import { findContacts } from "../records/picks.ts";
import { type PickedRecord, RecordPicker } from "../records/record-picker.tsx";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { FormField, FormNotice } from "../ui/form.tsx";
import { FormDialog } from "../ui/form-dialog.tsx";
import { SelectInput } from "../ui/input.tsx";
import { useLoad } from "../ui/use-load.ts";

interface CallOutDialogProps {
  onCalled: () => void;
  onClose: () => void;
}

async function loadOptions() {
  const [{ missing }, playbooks] = await Promise.all([
    apiClient.aiCalls.preflight(),
    apiClient.ilvy.listPlaybooks(),
  ]);
  return { missing, playbooks: playbooks.filter(({ enabled }) => enabled) };
}

export function CallOutDialog({ onCalled, onClose }: CallOutDialogProps) {
  const load = useLoad(loadOptions, []);
  const [contact, setContact] = useState<PickedRecord | null>(null);
  const [playbook, setPlaybook] = useState("");
  const [isCalling, setCalling] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const { missing, playbooks } =
    load.state === "loaded" ? load.value : { missing: [], playbooks: [] };

  async function call() {
    if (!contact) return;
    setCalling(true);
    setProblem(null);
    try {
      await apiClient.voice.ilvyOutbound(contact.id, playbook || undefined);
      toast.success(`Ilvy is calling ${contact.name}.`);
      onCalled();
      onClose();
    } catch (failure) {
      setProblem(cleanErrorMessage(failure, "The call could not be placed."));
      setCalling(false);
    }
  }
  return (
    <FormDialog
      icon={ConciergeBell}
      title="Have Ilvy call"
      about={["She knows your brief and what you know about the contact"]}
      submit="Call"
      submitting="Calling…"
      canSubmit={contact !== null && load.state === "loaded" && missing.length === 0}
      isSaving={isCalling}
      problem={problem ?? (load.state === "failed" ? load.error : null)}
      onClose={onClose}
      onSubmit={(event) => {
        event.preventDefault();
        void call();
      }}
    >
      {missing.length > 0 && (
        <FormNotice tone="warn">
          Ilvy can’t call yet. What is missing:
          <ul className="ml-4 list-disc">
            {missing.map((item) => (
              <li key={item}>{item}</li>
            ))}
          </ul>
        </FormNotice>
      )}
      <FormField label="Contact">
        <RecordPicker
          value={contact}
          onChange={setContact}
          find={findContacts}
          placeholder="Search contacts…"
        />
      </FormField>
      {playbooks.length > 0 && (
        <FormField label="Playbook">
          <SelectInput value={playbook} onChange={({ target }) => setPlaybook(target.value)}>
            <option value="">None: only what the brief says</option>
            {playbooks.map(({ key, name }) => (
              <option key={key} value={key}>
                {name}
              </option>
            ))}
          </SelectInput>
        </FormField>
      )}
    </FormDialog>
  );
}
