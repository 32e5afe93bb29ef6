import { TriangleAlert } from "lucide-react";
import { toast } from "sonner";
import { countSmsSegments } from "../../../domain/segments.ts";
import { apiClient } from "../../api/client.ts";
import { bridge } from "../../api/forward.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import {
  DEFAULT_OPTOUT_DISCLOSURE,
  type OptOutFooterSettings,
  optOutFooterOf,
} from "../../records/messages/opt-out-settings.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { Radio, Switch } from "../../ui/choice.tsx";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { Callout, PageHeader, SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { DoNotTextList } from "./do-not-text.tsx";

export function SmsComplianceSettings() {
  const session = useLoad(() => bridge.auth.getActiveSession(), []);
  return (
    <>
      <PageHeader
        title="SMS compliance"
        sub="Auto-append an opt-out disclosure to outbound SMS messages."
      />
      {session.state === "loading" && <p className="mt-5 text-muted">Loading…</p>}
      {session.state === "failed" && (
        <FailureLine onRetry={session.reload} className="mt-5 text-danger">
          The opt-out language didn’t load ({session.error}).
        </FailureLine>
      )}
      {session.state === "loaded" && <OptOutFooter stored={optOutFooterOf(session.value?.user)} />}
      <DoNotTextList />
    </>
  );
}

const MIN_LENGTH = 5;
const MAX_LENGTH = 60;
const SAMPLE = "Hi Maria, confirming your appointment Thursday 2pm.";

const profileOf = ({ enabled, mode, text }: OptOutFooterSettings) => ({
  sms_optout_append_enabled: enabled ? 1 : 0,
  sms_optout_append_mode: mode,
  sms_optout_disclosure_text: text.trim(),
});

function OptOutFooter({ stored }: { stored: OptOutFooterSettings }) {
  const form = useSharedForm({
    name: "opt-out",
    start: stored,
    read: async () => optOutFooterOf((await bridge.auth.getActiveSession())?.user),
  });
  const { values: now, set: setNow, start } = form;
  const text = now.text.trim();
  const isValid = text.length >= MIN_LENGTH && text.length <= MAX_LENGTH;
  const isChanged = now.enabled !== start.enabled || now.mode !== start.mode || text !== start.text;

  async function save() {
    try {
      // When the note is switched off, its text is hidden and may be incomplete. Then keep the stored text.
      const user = await form.save(
        (values) => profileOf(isValid ? values : { ...values, text: start.text }),
        apiClient.onboarding.updateProfile,
        optOutFooterOf,
      );
      if (user) toast.success("Saved.");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Failed to save"));
    }
  }

  const preview = now.enabled && text ? `${SAMPLE} ${text}` : SAMPLE;
  const { segments } = countSmsSegments(preview);
  return (
    <SettingsSection>
      <div className="rounded-lg border border-line p-5">
        <div className="flex items-start gap-6">
          <div className="flex-1">
            <h2 className="text-lead">Append opt-out language</h2>
            <p className="mt-1 text-second">
              When on, your outbound SMS gets a short opt-out note added automatically. Recipients
              see "…{text || DEFAULT_OPTOUT_DISCLOSURE}" at the end of the message you composed.
            </p>
          </div>
          <Switch
            label="Append opt-out language"
            checked={now.enabled}
            onChange={(enabled) => setNow({ enabled })}
          />
        </div>
        {now.enabled && (
          <div className="mt-5 flex flex-col gap-5 border-line border-t pt-5">
            <div role="radiogroup" aria-label="When to append" className="flex flex-col gap-2">
              <h3 className="mb-1 font-medium text-second text-small">When to append</h3>
              <Radio
                look="card"
                name="append"
                checked={now.mode === "first"}
                onChoose={() => setNow({ mode: "first" })}
                label="First message in a thread"
                about="Appends only to your first SMS to a contact you haven't messaged before. Follow-ups stay clean. Carrier minimum for customer-care / transactional use."
              />
              <Radio
                look="card"
                name="append"
                checked={now.mode === "every"}
                onChoose={() => setNow({ mode: "every" })}
                label="Every outbound message"
                about="Appends to every SMS, including replies. Required by major U.S. carriers for marketing-categorized A2P 10DLC campaigns."
              />
            </div>
            <FormField
              label="Disclosure text"
              error={
                isValid
                  ? undefined
                  : `Disclosure text must be 5–60 characters. ${text.length} / ${MAX_LENGTH}`
              }
              hint={`Carrier-recognized opt-out keywords: STOP, UNSUBSCRIBE, CANCEL, END, QUIT. ${text.length} / ${MAX_LENGTH}`}
            >
              <TextInput
                maxLength={MAX_LENGTH}
                placeholder={DEFAULT_OPTOUT_DISCLOSURE}
                value={now.text}
                onChange={(event) => setNow({ text: event.target.value })}
              />
            </FormField>
            <div>
              <h3 className="font-medium text-second text-small">Preview</h3>
              <p className="mb-1 text-muted text-small">To: (416) 555-0123 · From: your number</p>
              <p className="w-fit max-w-full rounded-lg rounded-br-sm bg-accent-soft px-3 py-1.5">
                {preview}
              </p>
              <p className="mt-1 text-muted text-small">
                {preview.length} chars · {countOf(segments, "segment")}
              </p>
            </div>
          </div>
        )}
      </div>
      {now.enabled && (
        <div className="mt-4">
          <Callout
            icon={TriangleAlert}
            title={'The composer will show an "Auto-appending" badge while this is on'}
            body={
              "So you don't accidentally send a customer-care or personal reply with the STOP footer attached. Turn off here when you don't want it for a thread, or switch to \"First message\" mode."
            }
          />
        </div>
      )}
      <TheirChanges form={form} />
      <PrimaryButton
        type="button"
        className="mt-4"
        loading={form.isSaving}
        disabled={!isChanged || (now.enabled && !isValid)}
        onClick={save}
      >
        Save
      </PrimaryButton>
    </SettingsSection>
  );
}
