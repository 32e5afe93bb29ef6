/** Shows when and how a contact agreed to emails and texts. An opt-out counts more than this consent. */
import { format } from "date-fns";
import { Plus } from "lucide-react";
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import type { Consent, ConsentChannel, Contact } from "../../../domain/api/contacts.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { useForm } from "../../records/form/use-form.ts";
import { FieldRow } from "../../records/page/panel.tsx";
import { longDate } from "../../records/panels/dates.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { CardAction, SideCard } from "../../ui/card.tsx";
import { DateField } from "../../ui/date-time-field.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { TextArea } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";

const CONSENT_CHANNELS = { email: "Email", sms: "Texts" };

export function ConsentPanel({ contact }: { contact: Contact }) {
  const { id, unsubscribed_channels } = contact;
  const consent = useLoad(() => apiClient.contacts.consent.get(id), [id]);
  useReturn(consent.reload);
  const [recording, setRecording] = useState<ConsentChannel | null>(null);

  async function remove(channel: ConsentChannel) {
    const isConfirmed = await confirmDelete({
      title: `Remove the ${CONSENT_CHANNELS[channel].toLowerCase()} consent record?`,
      body: "The record of when and how they agreed is deleted. Nothing else changes.",
      confirmLabel: "Remove",
      force: true,
    });
    if (!isConfirmed || consent.state !== "loaded") return;
    try {
      const map = await apiClient.contacts.consent.clear(id, channel);
      consent.change(() => map);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not remove it"));
    }
  }

  return (
    <SideCard rows title="Consent">
      {Object.entries(CONSENT_CHANNELS).map(([name, label]) => {
        const channel = name as ConsentChannel;
        const record = consent.state === "loaded" ? consent.value[channel] : undefined;
        const isOptedOut = unsubscribed_channels.includes(channel);
        return (
          <FieldRow key={channel} label={label}>
            {record ? (
              <ConsentRecord
                record={record}
                isOptedOut={isOptedOut}
                onRemove={() => remove(channel)}
              />
            ) : isOptedOut ? (
              <span className="text-danger">Opted out</span>
            ) : consent.state === "failed" ? (
              <span className="flex items-center justify-between text-danger">
                Couldn't load
                <button type="button" onClick={consent.reload} className="text-body underline">
                  Try again
                </button>
              </span>
            ) : (
              <span className="flex items-center justify-between text-muted">
                No record
                {recording !== channel && (
                  <CardAction icon={Plus} onClick={() => setRecording(channel)}>
                    Record consent
                  </CardAction>
                )}
              </span>
            )}
          </FieldRow>
        );
      })}
      {recording && (
        <ConsentForm
          key={recording}
          contactId={id}
          channel={recording}
          onClose={() => setRecording(null)}
          onSave={async (wording, given_at) => {
            const body = { channel: recording, wording, given_at };
            const map = await apiClient.contacts.consent.set(id, body);
            if (consent.state === "loaded") consent.change(() => map);
          }}
        />
      )}
    </SideCard>
  );
}

interface ConsentRecordProps {
  record: Consent;
  isOptedOut: boolean;
  onRemove: () => void;
}

const ConsentRecord = ({ record, isOptedOut, onRemove }: ConsentRecordProps) => (
  <>
    <span className="flex items-baseline justify-between gap-2 text-body">
      {describeConsent(record)}
      <button
        type="button"
        onClick={onRemove}
        className="shrink-0 text-second text-small hover:text-danger"
      >
        Remove
      </button>
    </span>
    {record.wording && (
      <span className="block whitespace-pre-line text-body text-second">“{record.wording}”</span>
    )}
    {isOptedOut && (
      <span className="block text-danger text-small">Opted out since — the opt-out wins.</span>
    )}
  </>
);

function describeConsent({ given_at, source, form_name }: Consent): string {
  const sourceText =
    source === "form"
      ? `form${form_name ? ` “${form_name}”` : ""}`
      : source === "api"
        ? "added by an integration"
        : "recorded by you";
  return `${longDate(given_at)} · ${sourceText}`;
}

const todayLocalDate = () => format(new Date(), "yyyy-MM-dd");

interface ConsentFormProps {
  contactId: string;
  channel: ConsentChannel;
  onSave: (wording: string, day: string) => Promise<void>;
  onClose: () => void;
}

function ConsentForm({ contactId, channel, onSave, onClose }: ConsentFormProps) {
  const form = useForm({
    name: `consent ${channel} ${contactId}`,
    start: { wording: "", day: todayLocalDate() },
    origin: null,
  });
  const { wording, day } = form.values;
  const [saving, setSaving] = useState(false);
  function close() {
    form.finish();
    onClose();
  }

  async function save(event: FormEvent) {
    event.preventDefault();
    setSaving(true);
    try {
      await onSave(wording.trim(), day);
      close();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save"));
      setSaving(false);
    }
  }

  return (
    <form onSubmit={save} className="flex flex-col gap-2 border-line border-t py-2.5">
      <FormField label={`How did they agree to ${channel === "sms" ? "texts" : "email"}?`}>
        <TextArea
          autoFocus
          rows={3}
          maxLength={500}
          value={wording}
          placeholder="e.g. Signed up for the newsletter at the open house, on paper."
          onChange={({ target }) => form.set({ wording: target.value })}
        />
      </FormField>
      <FormField label="On">
        <DateField
          required
          max={todayLocalDate()}
          value={day}
          onChange={(next) => form.set({ day: next })}
        />
      </FormField>
      <div className="flex gap-2">
        <PrimaryButton size="sm" icon={Plus} disabled={!wording.trim()} loading={saving}>
          Save
        </PrimaryButton>
        <SecondaryButton size="sm" onClick={close}>
          Cancel
        </SecondaryButton>
      </div>
    </form>
  );
}
