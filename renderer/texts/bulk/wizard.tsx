import { MessageCircle } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { SmsTemplate } from "../../../bridge/contract/texts.ts";
import type { BulkSmsResult } from "../../../domain/api/texts.ts";
import type { Audience } from "../../../domain/audience.ts";
import { apiClient } from "../../api/client.ts";
import { audienceLabel } from "../../records/messages/audience/audience.ts";
import { AudiencePicker } from "../../records/messages/audience/picker.tsx";
import { useRecipients } from "../../records/messages/audience/use-recipients.ts";
import { CarrierStrip } from "../../records/messages/carrier-strip.tsx";
import { isTooLate } from "../../records/messages/sending-time.ts";
import { smsBlockReason, usePhoneNumbers } from "../../records/messages/sms-status.ts";
import { readDraft, writeDraft } from "../../stores/drafts.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";
import { formatDateText } from "../../ui/dates.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormNotice } from "../../ui/form.tsx";
import { Modal } from "../../ui/modal.tsx";
import { WizardStepIndicator } from "../../ui/wizard-steps.tsx";
import { costInDollars, minutesFor } from "./estimate.ts";
import { Preview } from "./preview.tsx";
import { Queueing, SendSummary } from "./summary.tsx";
import { TemplateStep } from "./template-step.tsx";

interface BulkSmsWizardProps {
  open: boolean;
  onClose: () => void;
  onSent: () => void;
  contactIds?: readonly string[];
}

const STEPS = ["Recipients", "Template", "Preview", "Send"];
const BULK_SMS_MAX_RECIPIENTS = 500;
/** With more recipients than this, the wizard asks for confirmation. */
const BULK_SMS_CONFIRM_ABOVE = 100;
const DEFAULT_TEXT =
  "Hi {{first_name}}, just touching base - wanted to see how things are going. Let me know if there's a good time to catch up this week.";
const DRAFT = "bulk text";

export function BulkSmsWizard({ open, onClose, onSent, contactIds = [] }: BulkSmsWizardProps) {
  const [step, setStep] = useState(1);
  const [audience, setAudience] = useState<Audience>(
    contactIds.length > 0 ? { kind: "selected", contactIds } : { kind: "preset", id: "priority" },
  );
  /** Null if the user writes a custom message. */
  const [template, setTemplate] = useState<SmsTemplate | null>(null);
  const [customText, setCustomText] = useState(() => readDraft<string>(DRAFT) ?? DEFAULT_TEXT);
  const [fromId, setFromId] = useState<string | null>(null);
  const [sendAt, setSendAt] = useState<string | null>(null);
  const [isTimeUnclear, setTimeUnclear] = useState(false);
  const [isSending, setSending] = useState(false);

  const recipients = useRecipients("phone", audience);
  const { ids } = recipients;
  const count = ids.length;
  const excess = count - BULK_SMS_MAX_RECIPIENTS;
  const message = template ? template.body : customText;
  const blocked = smsBlockReason(usePhoneNumbers());
  const cost = costInDollars(message, count);

  function changeText(text: string) {
    setCustomText(text);
    writeDraft(DRAFT, text.trim() && text !== DEFAULT_TEXT ? text : null);
  }
  async function send() {
    if (isTooLate(sendAt)) return void toast.error("Schedule time must be in the future.");
    const duration = sendAt ? "" : `\nSend duration: ≈ ${minutesFor(count)} min`;
    const sure = await confirm({
      skip: count <= BULK_SMS_CONFIRM_ABOVE,
      title: sendAt ? "Schedule this bulk send?" : "Send this bulk SMS?",
      body: `Double-check before you commit — bulk sends can't be un-sent message-by-message.\n\nRecipients: ${count}\nEstimated cost: ${cost}${duration}`,
      confirmLabel: sendAt ? "Schedule send" : "Send now",
      danger: false,
    });
    if (!sure) return;
    setSending(true);
    try {
      showResult(await apiClient.sms.bulk([...ids], message, fromId, sendAt), sendAt);
      if (!template) writeDraft(DRAFT, null);
      onSent();
      onClose();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Bulk send failed."));
      setSending(false);
    }
  }

  const primary =
    step < STEPS.length ? (
      <PrimaryButton
        type="button"
        disabled={step === 3 && count === 0}
        onClick={() => setStep(step + 1)}
      >
        Continue
      </PrimaryButton>
    ) : (
      <PrimaryButton
        type="button"
        disabled={count === 0 || !message.trim() || isTimeUnclear || blocked !== null || excess > 0}
        title={blocked ?? (excess > 0 ? overLimit(excess) : undefined)}
        onClick={send}
      >
        {sendAt ? "Schedule" : "Send now"}
      </PrimaryButton>
    );
  return (
    <Modal
      open={open}
      onClose={onClose}
      size="wide"
      icon={MessageCircle}
      title="Bulk SMS"
      dismissable={!isSending}
      band={<WizardStepIndicator step={step} labels={STEPS} />}
      footerStart={`step ${step} of ${STEPS.length}`}
      footer={
        !isSending && (
          <>
            <SecondaryButton onClick={() => (step > 1 ? setStep(step - 1) : onClose())}>
              {step > 1 ? "Back" : "Cancel"}
            </SecondaryButton>
            {primary}
          </>
        )
      }
    >
      {blocked && (
        <div className="mb-4">
          <FormNotice tone="warn">
            No phone number yet. Add one in Settings → Phone numbers before sending a blast.
          </FormNotice>
        </div>
      )}
      <div className="mb-4 empty:hidden">
        <CarrierStrip compact />
      </div>
      {excess > 0 && !isSending && (
        <div className="mb-4">
          <FormNotice tone="warn">
            Maximum {BULK_SMS_MAX_RECIPIENTS} recipients per blast. This audience has{" "}
            {count.toLocaleString()} contacts — narrow it by {excess.toLocaleString()} to continue.
          </FormNotice>
        </div>
      )}
      {step === 1 && (
        <>
          <h3 className="mb-2 text-lead">Choose an audience</h3>
          <AudiencePicker
            channel="phone"
            selectedIds={contactIds}
            audience={audience}
            onChange={setAudience}
            recipients={recipients}
          />
          <p className="mt-3 text-muted text-small">Skips contacts with no phone number.</p>
        </>
      )}
      {step === 2 && (
        <TemplateStep
          audience={`${audienceLabel(audience)} · ${count}`}
          template={template}
          onTemplate={setTemplate}
          customText={customText}
          onCustomText={changeText}
        />
      )}
      {step === 3 && <Preview ids={ids} message={message} name={template?.name} />}
      {isSending && <Queueing count={count} />}
      {step === 4 && !isSending && (
        <SendSummary
          rows={[
            ["Audience", audienceLabel(audience)],
            ["Contacts", count.toLocaleString()],
            ["Template", template?.name ?? `Custom message · ${customText.length} chars`],
          ]}
          count={count}
          cost={cost}
          fromId={fromId}
          onFrom={setFromId}
          sendAt={sendAt}
          onSendAt={setSendAt}
          onTimeUnclear={setTimeUnclear}
        />
      )}
    </Modal>
  );
}

const overLimit = (excess: number) =>
  `Max ${BULK_SMS_MAX_RECIPIENTS} per blast — reduce by ${excess}.`;

function showResult(
  { queued, skipped, waiting_for_morning }: BulkSmsResult,
  sendAt: string | null,
) {
  const morning =
    waiting_for_morning === 0
      ? ""
      : waiting_for_morning === 1
        ? " One waits until 8am in their own time."
        : ` ${waiting_for_morning} wait until 8am in their own time.`;
  const long = { duration: 8_000 };
  if (skipped.length > 0) {
    const reasons = [...new Set(skipped.map(({ reason }) => reason))].join("; ");
    toast(`${queued} queued, ${skipped.length} skipped — ${reasons}.${morning}`, long);
    return;
  }
  const messages = countOf(queued, "message");
  const done = sendAt
    ? `Scheduled ${messages} for ${formatDateText(sendAt, "EEE, MMM d, h:mm a")}.`
    : `Queued ${messages}.`;
  toast.success(done + morning, morning ? long : undefined);
}
