import { Mail } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { EmailTemplate } from "../../../bridge/contract/email.ts";
import type { BulkEmailResult } from "../../../domain/api/email.ts";
import type { Audience } from "../../../domain/audience.ts";
import { apiClient } from "../../api/client.ts";
import { AudiencePicker } from "../../records/messages/audience/picker.tsx";
import { useRecipients } from "../../records/messages/audience/use-recipients.ts";
import { useAppStore } from "../../stores/app.ts";
import { readDraft, writeDraft } from "../../stores/drafts.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField, FormNotice } from "../../ui/form.tsx";
import { Modal } from "../../ui/modal.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { WizardStepIndicator } from "../../ui/wizard-steps.tsx";
import { loadSenders, type Sender, SenderSelect } from "../senders.tsx";
import { Preview } from "./preview.tsx";
import { BulkResult, type Sending } from "./result.tsx";
import { type EmailText, TemplateStep } from "./template-step.tsx";
import { plainTextToEmailHtml } from "./text-to-html.ts";

interface BulkEmailWizardProps {
  open: boolean;
  onClose: () => void;
  onSent: () => void;
  contactIds?: readonly string[];
}

const STEPS = ["Recipients", "Template", "Preview", "Send"];
/** The email is sent from this step. The next one only shows the result. */
const PREVIEW_STEP = 3;

const DRAFT = "bulk email";
const BLANK: EmailText = { subject: "", body: "" };

export function BulkEmailWizard({ open, onClose, onSent, contactIds = [] }: BulkEmailWizardProps) {
  const [step, setStep] = useState(1);
  const [audience, setAudience] = useState<Audience>(
    contactIds.length > 0 ? { kind: "selected", contactIds } : { kind: "preset", id: "all" },
  );
  /** Null if the user writes a custom email. */
  const [template, setTemplate] = useState<EmailTemplate | null>(null);
  const [customEmail, setCustomEmail] = useState(() => readDraft<EmailText>(DRAFT) ?? BLANK);
  const [picked, setPicked] = useState<Sender | null>(null);
  const [sending, setSending] = useState<Sending | null>(null);

  const recipients = useRecipients("email", audience);
  const { ids } = recipients;
  const count = ids.length;
  const skipped = contactIds.length - count;
  const { subject, body } = template ?? customEmail;
  const isWritten = template !== null || [subject, body].every((text) => text.trim() !== "");

  const connected = useLoad(() => apiClient.email.isConfigured().catch(() => false), []);
  const isConnected = connected.state === "loaded" ? connected.value : null;
  const loadedSenders = useLoad(loadSenders, []);
  const senders = loadedSenders.state === "loaded" ? loadedSenders.value : [];
  const sender = picked ?? senders[0];
  const isRunning = sending?.state === "running";

  function changeText(text: EmailText) {
    setCustomEmail(text);
    writeDraft(DRAFT, text.subject || text.body ? text : null);
  }
  async function send() {
    setSending({ state: "running", count });
    try {
      const result = await apiClient.email.bulk({
        contact_ids: [...ids],
        account_id: sender?.accountId,
        from_email: sender?.fromEmail || undefined,
        subject,
        body_text: body,
        body_html: plainTextToEmailHtml(body),
      });
      setSending({ state: "queued", result });
      showResult(result);
      if (result.queued === 0) return;
      if (!template) writeDraft(DRAFT, null);
      onSent();
      useAppStore.getState().refreshBadges();
    } catch (failure) {
      const error = cleanErrorMessage(failure, "The send could not be queued.");
      setSending({ state: "failed", error });
      toast.error(error);
    }
  }

  const footer = sending ? (
    <PrimaryButton type="button" disabled={isRunning} onClick={onClose}>
      Done
    </PrimaryButton>
  ) : (
    <>
      <SecondaryButton onClick={() => (step > 1 ? setStep(step - 1) : onClose())}>
        {step > 1 ? "Back" : "Cancel"}
      </SecondaryButton>
      {step < PREVIEW_STEP ? (
        <PrimaryButton
          type="button"
          disabled={step === 1 ? count === 0 : !isWritten}
          onClick={() => setStep(step + 1)}
        >
          Continue
        </PrimaryButton>
      ) : (
        <PrimaryButton
          type="button"
          disabled={count === 0 || !isWritten || !isConnected}
          title={isConnected === false ? "Connect an email account first" : undefined}
          onClick={send}
        >
          Queue for {count.toLocaleString()}
        </PrimaryButton>
      )}
    </>
  );
  return (
    <Modal
      open={open}
      onClose={onClose}
      size="wide"
      icon={Mail}
      title="Bulk email"
      dismissable={!isRunning}
      band={<WizardStepIndicator step={sending ? STEPS.length : step} labels={STEPS} />}
      footerStart={!sending && `step ${step} of ${STEPS.length}`}
      footer={footer}
    >
      {isConnected === false && (
        <div className="mb-4">
          <FormNotice tone="warn">
            No email account connected. Connect one in Settings → Email before sending.
          </FormNotice>
        </div>
      )}
      {sending ? (
        <BulkResult sending={sending} />
      ) : step === 1 ? (
        <>
          <h3 className="mb-2 text-lead">Choose an audience</h3>
          <AudiencePicker
            channel="email"
            selectedIds={contactIds}
            audience={audience}
            onChange={setAudience}
            recipients={recipients}
          />
          <p className="mt-3 text-muted text-small">
            Skips contacts with no email address.
            {audience.kind === "selected" && recipients.load.state === "loaded" && skipped > 0
              ? ` ${skipped} in your selection will be skipped.`
              : null}
          </p>
        </>
      ) : step === 2 ? (
        <TemplateStep
          template={template}
          onTemplate={setTemplate}
          customEmail={customEmail}
          onCustomEmail={changeText}
        />
      ) : (
        <>
          {senders.length > 1 && (
            <FormField label="From" className="mb-4">
              <SenderSelect senders={senders} value={sender} onChange={setPicked} />
            </FormField>
          )}
          <Preview firstId={ids[0]} text={{ subject, body }} />
        </>
      )}
    </Modal>
  );
}

function showResult({ queued, skipped }: BulkEmailResult) {
  if (skipped.length === 0) return void toast.success(`Queued ${countOf(queued, "email")}.`);
  const reasons = [...new Set(skipped.map(({ reason }) => reason))].join("; ");
  toast(`${queued} queued, ${skipped.length} skipped — ${reasons}`, { duration: 8_000 });
}
