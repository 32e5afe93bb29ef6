/** Contacts that were added by name stay. */
import { useId, useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../../../api/client.ts";
import { useChange } from "../../../records/form/use-change.ts";
import { SecondaryButton } from "../../../ui/button.tsx";
import { Radio } from "../../../ui/choice.tsx";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { useEditor } from "../use-editor.ts";
import { StatusChipPicker, TagChips, type useStatuses } from "./chips.tsx";
import {
  type AudienceChoice,
  type AudienceMode,
  filterOf,
  missingIn,
  readAudience,
  toggled,
} from "./filter.ts";

const MODES: [AudienceMode, string][] = [
  ["all", "All contacts"],
  ["tag", "Contacts with any of these tags"],
  ["status", "Contacts in any of these statuses"],
];

interface ChooseAudienceProps {
  statuses: ReturnType<typeof useStatuses>;
  onClose: () => void;
}

export function ChooseAudience({ statuses, onClose }: ChooseAudienceProps) {
  const { campaign, refresh } = useEditor();
  const { id, audience_filter: stored } = campaign;
  const read = readAudience(stored);
  const [choice, setChoice] = useState<AudienceChoice>(() => ({
    ...read,
    mode: read.mode === "tag" || read.mode === "status" ? read.mode : "all",
  }));
  const [isSaving, setSaving] = useState(false);
  const [start] = useState({ audience_filter: stored });
  const replace = useChange(start);
  const group = useId();
  const change = (changes: Partial<AudienceChoice>) => setChoice({ ...choice, ...changes });

  async function save() {
    const missing = missingIn(choice);
    if (missing) return toast.error(missing);
    setSaving(true);
    try {
      await replace({ audience_filter: filterOf(choice, stored) }, (change) =>
        apiClient.campaigns.update(id, change),
      );
      await refresh();
      toast("Audience updated.");
      onClose();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not update the audience."));
      setSaving(false);
    }
  }

  return (
    <div className="flex flex-col gap-3">
      {read.mode === "custom" && (
        <p className="text-small text-warning">
          Saving replaces the custom rules with the choice below.
        </p>
      )}
      {MODES.map(([mode, label]) => (
        <div key={mode} className="flex flex-col gap-2">
          <Radio
            name={group}
            label={label}
            checked={choice.mode === mode}
            onChoose={() => change({ mode })}
          />
          {mode === "tag" && choice.mode === mode && (
            <TagChips
              picked={choice.tags}
              onToggle={(name) => change({ tags: toggled(choice.tags, name) })}
            />
          )}
          {mode === "status" && choice.mode === mode && (
            <StatusChipPicker
              statuses={statuses}
              picked={choice.statuses}
              onToggle={(status) => change({ statuses: toggled(choice.statuses, status) })}
            />
          )}
        </div>
      ))}
      <div className="flex gap-2">
        <SecondaryButton disabled={isSaving} onClick={save}>
          {isSaving ? "Saving…" : "Save audience"}
        </SecondaryButton>
        <SecondaryButton onClick={onClose}>Cancel</SecondaryButton>
      </div>
    </div>
  );
}
