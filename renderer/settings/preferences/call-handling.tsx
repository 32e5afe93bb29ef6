import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { useChange } from "../../records/form/use-change.ts";
import { joinLabels, loadOrFallback } from "../../records/partial-load.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Switch } from "../../ui/choice.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { TextInput } from "../../ui/input.tsx";
import { SettingRow, SettingsSection } from "../../ui/page.tsx";
import { homeOfNumbers, readPhone } from "../../ui/phone.ts";
import { useUnsavedChanges } from "../../ui/unsaved.ts";
import { useLoad } from "../../ui/use-load.ts";

interface CallHandling {
  mobile: string | null;
  forwards: boolean;
  voicemails: boolean;
  records: boolean;
  transcribes: boolean;
}

async function readCallHandling() {
  const { voice, voicemail } = apiClient;
  const failed: string[] = [];
  const [mobile, forwards, voicemails, records, transcribes] = await Promise.all([
    loadOrFallback(voice.getMobileFallback(), null, "the forwarding number", failed),
    loadOrFallback(voice.getCallForwardingEnabled(), false, "call forwarding", failed),
    loadOrFallback(voicemail.getTranscriptionEnabled(), true, "voicemail transcription", failed),
    loadOrFallback(voicemail.getCallRecordingEnabled(), false, "call recording", failed),
    loadOrFallback(voicemail.getCallTranscriptionEnabled(), false, "call transcription", failed),
  ]);
  const stored: CallHandling = { mobile, forwards, voicemails, records, transcribes };
  return { stored, failed };
}

/** Lets the page save or discard the typed forwarding number together with its other changes. */
export interface UnsavedNumber {
  /** Returns false after an error, which it has already shown. */
  save: () => Promise<boolean>;
  discard: () => void;
}

interface CallHandlingProps {
  /** Gets null when there is no unsaved number any more. */
  onUnsaved: (typed: UnsavedNumber | null) => void;
}

export function CallHandlingSection({ onUnsaved }: CallHandlingProps) {
  const load = useLoad(readCallHandling, []);
  if (load.state !== "loaded") return null;
  const { stored, failed } = load.value;

  async function save(change: Partial<CallHandling>, store: () => Promise<unknown>, done?: string) {
    if (load.state !== "loaded") return false;
    load.change((now) => ({ ...now, stored: { ...now.stored, ...change } }));
    try {
      await store();
      if (done) toast(done);
      return true;
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Failed to save."));
      load.change((now) => ({ ...now, stored }));
      return false;
    }
  }
  const onOff = (on: boolean) => (on ? "enabled" : "disabled");

  async function switchRecording(on: boolean) {
    if (on && !(await confirmRecording())) return;
    const { setCallRecordingEnabled, setCallTranscriptionEnabled } = apiClient.voicemail;
    await save(
      on ? { records: true } : { records: false, transcribes: false },
      async () => {
        await setCallRecordingEnabled(on);
        if (!on) await setCallTranscriptionEnabled(false);
      },
      `Call recording ${onOff(on)}.`,
    );
  }

  return (
    <SettingsSection title="Calls" note="Saved at once, for your account">
      {failed.length > 0 && (
        <FailureLine onRetry={load.reload}>
          Couldn't load {joinLabels(failed)}, so what stands below may not be what is set.
        </FailureLine>
      )}
      <SettingRow
        label="Call forwarding"
        hint={
          stored.forwards
            ? "Inbound calls ring the app for 30 seconds, then forward to the number below."
            : "Inbound calls ring in the app."
        }
      >
        <Switch
          label="Call forwarding"
          checked={stored.forwards}
          onChange={(on) =>
            save({ forwards: on }, () => apiClient.voice.setCallForwardingEnabled(on))
          }
        />
      </SettingRow>
      {stored.forwards && (
        <SettingRow label="Forward calls to" hint="Your mobile, or any phone that you answer.">
          <ForwardingNumber
            stored={stored.mobile}
            onUnsaved={onUnsaved}
            onSave={(mobile, store) => save({ mobile }, store, "Forwarding number updated.")}
          />
        </SettingRow>
      )}
      <SettingRow
        label="Voicemail transcription"
        hint="Writes down each voicemail, with your ElevenLabs account."
      >
        <Switch
          label="Voicemail transcription"
          checked={stored.voicemails}
          onChange={(on) =>
            save(
              { voicemails: on },
              () => apiClient.voicemail.setTranscriptionEnabled(on),
              `Transcription ${onOff(on)}.`,
            )
          }
        />
      </SettingRow>
      <SettingRow
        label="Call recording"
        hint="Records all inbound and outbound calls. They stand in the call history and with their contact."
      >
        <Switch label="Record calls" checked={stored.records} onChange={switchRecording} />
      </SettingRow>
      {stored.records && (
        <SettingRow label="Transcribe recordings" hint="Writes down each call once it is over.">
          <Switch
            label="Transcribe recordings"
            checked={stored.transcribes}
            onChange={(on) =>
              save(
                { transcribes: on },
                () => apiClient.voicemail.setCallTranscriptionEnabled(on),
                `Call transcription ${onOff(on)}.`,
              )
            }
          />
        </SettingRow>
      )}
    </SettingsSection>
  );
}

const confirmRecording = () =>
  confirmDelete({
    force: true,
    title: "Legal notice — call recording",
    body: `Recording calls may be subject to consent laws depending on where you and the other party are located.

In some jurisdictions (including California, Florida, and many countries) you are legally required to inform the other party that the call is being recorded.

By enabling this feature you take responsibility for compliance with applicable laws. Halvery does not play an automatic announcement — you must disclose recording yourself.`,
    confirmLabel: "I understand — enable recording",
  });

interface ForwardingNumberProps extends CallHandlingProps {
  stored: string | null;
  onSave: (number: string | null, store: () => Promise<unknown>) => Promise<boolean>;
}

function ForwardingNumber({ stored, onUnsaved, onSave }: ForwardingNumberProps) {
  const [typed, setTyped] = useState(stored ?? "");
  const change = useChange({ mobile_fallback_number: stored });
  const [isSaving, setSaving] = useState(false);
  const isChanged = typed.trim() !== (stored ?? "");
  const discard = () => setTyped(stored ?? "");
  useUnsavedChanges(isChanged, discard);
  const latest = useRef({ save, discard });
  latest.current = { save, discard };
  useEffect(() => {
    if (!isChanged) return;
    onUnsaved({ save: () => latest.current.save(), discard: () => latest.current.discard() });
    return () => onUnsaved(null);
  }, [isChanged, onUnsaved]);

  async function save() {
    const number = readPhone(typed);
    if (typed.trim() && !number) {
      toast.error(
        `This is no phone number. Outside ${homeOfNumbers()}, begin with + and the country.`,
      );
      return false;
    }
    setSaving(true);
    const next = { mobile_fallback_number: number || null };
    const isStored = await onSave(number || null, () =>
      change(next, apiClient.voice.setMobileFallback),
    );
    if (isStored) setTyped(number);
    setSaving(false);
    return isStored;
  }
  return (
    <>
      <TextInput
        type="tel"
        aria-label="Forward calls to"
        placeholder="+15551234567"
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
        onKeyDown={(event) => {
          // Save only this number, not the form around it.
          if (event.key !== "Enter") return;
          event.preventDefault();
          void save();
        }}
        className="max-w-60"
      />
      {isChanged && (
        <SecondaryButton disabled={isSaving} onClick={save}>
          {isSaving ? "Saving…" : "Save"}
        </SecondaryButton>
      )}
    </>
  );
}
