/** Mails a document to its customer, from an address of the user's choice. */
import { Send } from "lucide-react";
import { type FormEvent, useRef, useState } from "react";
import { toast } from "sonner";
import type { BilledDocument } from "../../../domain/api/billing/documents.ts";
import { priced } from "../../../domain/papers.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { FromField, useSender } from "../../records/from-field.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { FormDialog } from "../../ui/form-dialog.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";
import type { DocumentKind } from "../kinds.ts";

interface SendDialogProps {
  noun: DocumentKind;
  document: BilledDocument;
  onClose: () => void;
  onSent: () => void;
}

export function SendDialog({ noun, document, onClose, onSent }: SendDialogProps) {
  const { id, number, customer_name, total } = document;
  const operations = apiClient[`${noun}s`];
  const usual = useLoad(() => operations.emailDefaults(id), []);
  const from = useSender(
    usual.state === "loading"
      ? undefined
      : usual.state === "loaded"
        ? usual.value.own_sender
        : null,
    "billing",
  );
  const [to, setTo] = useState("");
  /** What the user wrote in place of the usual words. */
  const [words, setWords] = useState<{ subject?: string; message?: string }>({});
  const [attaches, setAttaches] = useState(true);
  const [isSending, setSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  /** When it was sent last, as far as the user knows: to send it once more is a decision. */
  const seen = useRef(document.sent_at);

  const { sender, isReady } = from;
  const standard = usual.state === "loaded" ? usual.value : { subject: "", message: "" };
  const { subject = standard.subject, message = standard.message } = words;

  async function send(event: FormEvent) {
    event.preventDefault();
    if (isSending || !isReady || !sender) return;
    setSending(true);
    setProblem(null);
    const typed = { to: to.trim(), subject: subject.trim(), message: message.trim() };
    const given = Object.fromEntries(Object.entries(typed).filter(([, text]) => text));
    const body = {
      ...given,
      ...from.sendFields,
      ...(noun === "invoice" && { attach_pdf: attaches }),
      sent_at: seen.current,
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
      if (sent) seen.current = sent.sent_at;
      setProblem(cleanErrorMessage(failure, `Could not send the ${noun}`));
      setSending(false);
    }
    // Also where it was refused: the page tells what became of it.
    onSent();
  }

  return (
    <FormDialog
      icon={Send}
      title={`Send this ${noun}`}
      about={[number, customer_name, priced(document, total)]}
      submit={`Send ${noun}`}
      submitting="Sending…"
      canSubmit={isReady && sender !== undefined}
      isSaving={isSending}
      problem={problem}
      onSubmit={send}
      onClose={onClose}
    >
      <FromField from={from} />
      <FormField
        label="To"
        hint="Several addresses are separated by commas. Leave it blank to use their billing email."
      >
        <TextInput
          inputMode="email"
          value={to}
          placeholder={customer_name ? `${customer_name}'s billing email` : "Their billing email"}
          onChange={({ target }) => setTo(target.value)}
        />
      </FormField>
      <FormField label="Subject">
        <TextInput
          maxLength={200}
          value={subject}
          placeholder={usual.state === "loading" ? "Loading…" : "Standard wording"}
          onChange={({ target }) => setWords((now) => ({ ...now, subject: target.value }))}
        />
      </FormField>
      <FormField
        label="Message"
        hint={
          noun === "invoice"
            ? "Sits above the invoice in the email. The lines, totals and how to pay follow it. Change the standard wording under Settings → Invoicing → Email."
            : "Sits above the quote in the email. The lines and the total follow it."
        }
      >
        <TextArea
          rows={6}
          maxLength={4000}
          value={message}
          placeholder={usual.state === "loading" ? "Loading…" : "Standard wording"}
          onChange={({ target }) => setWords((now) => ({ ...now, message: target.value }))}
        />
      </FormField>
      {noun === "invoice" && (
        <Checkbox label="Attach the invoice as a PDF" checked={attaches} onChange={setAttaches} />
      )}
    </FormDialog>
  );
}
