import { useState } from "react";
import type { InboundMapping, InboundWebhook } from "../../../../domain/api/connections.ts";
import { EMPTY_MAPPING } from "../../../../domain/workflows/mapping.ts";
import { apiClient } from "../../../api/client.ts";
import { changedMeanwhile, changedNote } from "../../../records/form/changed-meanwhile.ts";
import { useDraft } from "../../../stores/drafts.ts";
import { FormDialog } from "../../../ui/form-dialog.tsx";
import { useAct } from "../../use-act.ts";
import { WebhookMappingEditor } from "../mapping/editor.tsx";

interface MappingDialogProps {
  webhook: InboundWebhook;
  onClose: () => void;
  onSaved: () => void;
}

export function MappingDialog({ webhook, onClose, onSaved }: MappingDialogProps) {
  const { id, name, mapping_json } = webhook;
  const draft = useDraft(`mapping ${id}`, mapping_json ?? EMPTY_MAPPING);
  const [sample, setSample] = useState("");
  const [theirs, setTheirs] = useState<InboundMapping | null>(null);
  const { isBusy, act } = useAct(onSaved);
  function close() {
    draft.forget();
    onClose();
  }
  async function save() {
    const changes = { mapping: draft.value, mapping_mode: "mapped" as const };
    // Where somebody else has changed it meanwhile, saving again is a decision.
    const before = { mapping: theirs ?? draft.from };
    const saved = await act(
      () =>
        apiClient.inboundWebhooks.update(id, { ...changes, before }).catch((failure) => {
          const present = changedMeanwhile<{ mapping: InboundMapping }>(failure);
          if (present) setTheirs(present.mapping);
          throw failure;
        }),
      { done: "Mapping updated", failed: "Failed to save" },
    );
    if (saved) close();
  }
  return (
    <FormDialog
      size="wide"
      title="Edit mapping"
      about={[
        `“${name}” — changes take effect immediately. New incoming POSTs use the saved mapping; deliveries already logged are unchanged.`,
      ]}
      submit="Save mapping"
      canSubmit={draft.value.actions.length > 0}
      isSaving={isBusy}
      problem={theirs && changedNote(null)}
      onClose={close}
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      <WebhookMappingEditor
        value={draft.value}
        onChange={draft.set}
        sample={sample}
        onSample={setSample}
      />
    </FormDialog>
  );
}
