import { useState } from "react";
import type { InboundWebhook } from "../../../../domain/api/connections.ts";
import { EMPTY_MAPPING } from "../../../../domain/workflows/mapping.ts";
import { apiClient } from "../../../api/client.ts";
import { useChange } from "../../../records/form/use-change.ts";
import { useDraft } from "../../../stores/drafts.ts";
import { FormDialog } from "../../../ui/form-dialog.tsx";
import { useAct } from "../../use-act.ts";
import { WebhookMappingEditor } from "../mapping/editor.tsx";
import { type EditedMapping, toMapping } from "../mapping/values.ts";

interface MappingDialogProps {
  webhook: InboundWebhook;
  onClose: () => void;
  onSaved: () => void;
}

export function MappingDialog({ webhook, onClose, onSaved }: MappingDialogProps) {
  const { id, name, mapping_json } = webhook;
  const draft = useDraft<EditedMapping>(`mapping ${id}`, mapping_json ?? EMPTY_MAPPING);
  const [sample, setSample] = useState("");
  const change = useChange({ mapping: draft.from });
  const { isBusy, act } = useAct(onSaved);
  function close() {
    draft.forget();
    onClose();
  }
  async function save() {
    const saved = await act(
      () =>
        change({ mapping: toMapping(draft.value) }, (change) =>
          apiClient.inboundWebhooks.update(id, { ...change, mapping_mode: "mapped" }),
        ),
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
      problem={null}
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
