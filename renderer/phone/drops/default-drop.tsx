/** Lets the user choose the message that the receptionist leaves on voicemails. */
import { toast } from "sonner";
import type { VoicemailDrop } from "../../../domain/api/phone/calls.ts";
import { apiClient } from "../../api/client.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { SelectInput } from "../../ui/input.tsx";
import { SettingRow, SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";

export function DefaultDrop({ drops }: { drops: readonly VoicemailDrop[] }) {
  const stored = useLoad(() => apiClient.voice.getIlvyDefaultVoicemailDrop(), []);
  if (stored.state !== "loaded") return null;

  async function choose(id: string | null) {
    if (stored.state !== "loaded") return;
    stored.change(() => id);
    try {
      await apiClient.voice.setIlvyDefaultVoicemailDrop(id);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Save failed."));
      stored.reload();
    }
  }
  return (
    <SettingsSection title="Default voicemail drop for Frontdesk">
      <SettingRow
        label="Left on voicemails"
        hint="The drop Frontdesk plays when she recognises she's hit your contact's voicemail mid-call. Account-level — applies to every playbook."
      >
        <SelectInput
          aria-label="Frontdesk leaves on voicemails"
          value={stored.value ?? ""}
          onChange={({ target }) => choose(target.value || null)}
          className="max-w-90"
        >
          <option value="">— None (Frontdesk hangs up when she hits voicemail) —</option>
          {drops
            .filter(({ has_audio }) => has_audio)
            .map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
        </SelectInput>
      </SettingRow>
    </SettingsSection>
  );
}
