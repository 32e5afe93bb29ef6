import { useState } from "react";
import { toast } from "sonner";
import type { MissedCallText } from "../../../domain/api/phone/calls.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { ToggleRow } from "../../ui/choice.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField, FormNotice } from "../../ui/form.tsx";
import { TextArea } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface MissedCallTextProps {
  /** Whether any number rings in Halvery. */
  takesCalls: boolean;
}

export function MissedCallTextSettings({ takesCalls }: MissedCallTextProps) {
  const load = useLoad(() => apiClient.missedCallText.get(), []);
  if (load.state !== "loaded") return null;
  return (
    <SettingsSection title="Missed-call text-back">
      <Editor initial={load.value} takesCalls={takesCalls} />
    </SettingsSection>
  );
}

const valuesOf = ({ message, default_message }: MissedCallText) => ({
  text: message ?? default_message,
});

function Editor({ initial, takesCalls }: MissedCallTextProps & { initial: MissedCallText }) {
  const { get, update } = apiClient.missedCallText;
  const [{ enabled, default_message: defaultMessage, max_length: maxLength }, setStored] =
    useState(initial);
  const form = useSharedForm({
    name: "missed-call text",
    start: valuesOf(initial),
    read: async () => valuesOf(await get()),
  });
  const { text } = form.values;
  const setText = (text: string) => form.set({ text });
  const [isSaving, setSaving] = useState(false);
  const isDefault = text.trim() === defaultMessage.trim();
  const isChanged = text.trim() !== form.start.text.trim();

  async function save(work: () => Promise<MissedCallText | null>, done: string) {
    if (isSaving) return;
    setSaving(true);
    try {
      const next = await work();
      if (next) {
        setStored(next);
        toast.success(done);
      }
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save."));
    }
    setSaving(false);
  }
  /** Returns null for the default message, so that a later version can improve it. */
  const messageOf = ({ text }: ReturnType<typeof valuesOf>) => ({
    message: text.trim() === defaultMessage.trim() ? null : text,
  });
  return (
    <Card className="gap-4 p-4">
      <ToggleRow
        checked={enabled}
        onChange={(on) =>
          save(
            () => update({ enabled: on, before: { enabled } }),
            `Missed-call text-back is ${on ? "on" : "off"}.`,
          )
        }
        label="Text people back when you miss their call"
        hint="When a call to one of your numbers isn't answered, the caller gets this text from the number they called."
      />
      {enabled && !takesCalls && (
        <FormNotice tone="warn">
          Nobody gets it yet, because Halvery only sees calls to numbers whose “Calls” is on.
        </FormNotice>
      )}
      <form
        onSubmit={(event) => {
          event.preventDefault();
          void save(() => form.save(messageOf, update, valuesOf), "Message saved.");
        }}
      >
        <FormField
          label="Message"
          hint={`{{business_name}} becomes your business name (Settings → Business details). ${text.length}/${maxLength}`}
        >
          <TextArea
            rows={3}
            maxLength={maxLength}
            value={text}
            onChange={({ target }) => setText(target.value)}
          />
        </FormField>
        <TheirChanges form={form} />
        <div className="mt-3 flex gap-2">
          <PrimaryButton disabled={!isChanged || !text.trim()} loading={isSaving}>
            Save message
          </PrimaryButton>
          {!isDefault && (
            <SecondaryButton disabled={isSaving} onClick={() => setText(defaultMessage)}>
              Use the default
            </SecondaryButton>
          )}
        </div>
      </form>
      <p className="text-muted text-small">
        Sent once per caller in 12 hours, and not to a hidden number or anyone who texted STOP.
        Calls Frontdesk answers aren't missed. With call forwarding on, neither are those that your
        mobile's voicemail takes. Texts to US numbers need your A2P 10DLC registration.
      </p>
    </Card>
  );
}
