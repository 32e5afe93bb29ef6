import { Send } from "lucide-react";
import { type FormEvent, useRef, useState } from "react";
import { Link } from "react-router";
import { toast } from "sonner";
import type { BilledDocument } from "../../../domain/api/billing/documents.ts";
import { withCurrency } from "../../../domain/papers.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { FromField, useSender } from "../../records/from-field.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField, FormNotice } from "../../ui/form.tsx";
import { FormDialog } from "../../ui/form-dialog.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";
import type { DocumentKind } from "../kinds.ts";
import { isNewAddress, ToField } from "./to-field.tsx";

interface SendDialogProps {
  noun: DocumentKind;
  document: BilledDocument;
  onClose: () => void;
  onSent: () => void;
}

export function SendDialog({ noun, document, onClose, onSent }: SendDialogProps) {
  const { id, number, customer_name, total } = document;
  const operations = apiClient[`${noun}s`];
  const defaults = useLoad(() => operations.emailDefaults(id), []);
  const from = useSender(
    defaults.state === "loading"
      ? undefined
      : defaults.state === "loaded"
        ? defaults.value.own_sender
        : null,
    "billing",
  );
  const [to, setTo] = useState("");
  const toInput = useRef<HTMLInputElement>(null);
  const [isBillingEmail, setBillingEmail] = useState(false);
  const [hasTried, setTried] = useState(false);
  const [typedTexts, setTypedTexts] = useState<{ subject?: string; message?: string }>({});
  const [attaches, setAttaches] = useState(true);
  const [isSending, setSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  /**
   * When the document was last sent, as far as the user knows. If somebody else has sent it since, the user has to
   * decide whether to send it again.
   */
  const knownSentAt = useRef(document.sent_at);

  const { sender, isReady } = from;
  const loaded = defaults.state === "loaded" ? defaults.value : undefined;
  const standard = loaded ?? { subject: "", message: "" };
  const { how_to_pay = "details", has_address = true } = loaded ?? {};
  const lacksAddress = !has_address && !to.trim();
  const { subject = standard.subject, message = standard.message } = typedTexts;

  async function send(event: FormEvent) {
    event.preventDefault();
    if (isSending || !isReady || !sender) return;
    setTried(true);
    if (lacksAddress) return toInput.current?.focus();
    setSending(true);
    setProblem(null);
    const typed = { to: to.trim(), subject: subject.trim(), message: message.trim() };
    const given = Object.fromEntries(Object.entries(typed).filter(([, text]) => text));
    const body = {
      ...given,
      ...from.sendFields,
      ...(noun === "invoice" && { attach_pdf: attaches }),
      ...(isBillingEmail && isNewAddress(to, loaded ?? {}) && { is_billing_email: true as const }),
      sent_at: knownSentAt.current,
    };
    try {
      const { pdf_problem } = await operations.send(id, body);
      const address = sender.via === "halvery" ? "Halvery’s address" : sender.email;
      const sent = `${noun === "invoice" ? "Invoice" : "Quote"} sent from ${address}.`;
      if (pdf_problem) toast.warning(`${sent} ${pdf_problem}`, { duration: 15_000 });
      else toast.success(sent);
      onClose();
    } catch (failure) {
      const sent = changedMeanwhile<{ sent_at: string }>(failure);
      if (sent) knownSentAt.current = sent.sent_at;
      setProblem(cleanErrorMessage(failure, `Could not send the ${noun}`));
      setSending(false);
    }
    // Reload after an error, too, because the page shows what has happened.
    onSent();
  }

  return (
    <FormDialog
      icon={Send}
      title={`Send this ${noun}`}
      about={[number, customer_name, withCurrency(document, total)]}
      submit={`Send ${noun}`}
      submitting="Sending…"
      canSubmit={isReady && sender !== undefined}
      isSaving={isSending}
      problem={problem}
      onSubmit={send}
      onClose={onClose}
    >
      <FromField from={from} />
      <ToField
        document={document}
        defaults={loaded}
        input={toInput}
        isMissing={hasTried && lacksAddress}
        value={to}
        onChange={setTo}
        isBillingEmail={isBillingEmail}
        onBillingEmailChange={setBillingEmail}
      />
      {how_to_pay === "missing" && (
        <FormNotice tone="warn">
          This invoice doesn't say how to pay it: your bank details are missing, and your customer
          can't pay by card.{" "}
          <Link to="/settings/invoicing" className="font-medium underline">
            Write them under “How to pay”
          </Link>
          , and they are on this invoice, too.
        </FormNotice>
      )}
      <FormField label="Subject">
        <TextInput
          maxLength={200}
          value={subject}
          placeholder={defaults.state === "loading" ? "Loading…" : "Standard wording"}
          onChange={({ target }) => setTypedTexts((now) => ({ ...now, subject: target.value }))}
        />
      </FormField>
      <FormField
        label="Message"
        hint={
          noun === "invoice"
            ? `Sits above the invoice in the email. The lines${how_to_pay === "details" ? ", totals and how to pay" : " and totals"} follow it. Change the standard wording under Settings → Invoicing → Email.`
            : "Sits above the quote in the email. The lines and the total follow it."
        }
      >
        <TextArea
          rows={6}
          maxLength={4000}
          value={message}
          placeholder={defaults.state === "loading" ? "Loading…" : "Standard wording"}
          onChange={({ target }) => setTypedTexts((now) => ({ ...now, message: target.value }))}
        />
      </FormField>
      {noun === "invoice" && (
        <Checkbox label="Attach the invoice as a PDF" checked={attaches} onChange={setAttaches} />
      )}
    </FormDialog>
  );
}
