/** Mails a document to its customer, from an address of the user's choice. */
import { Send } from "lucide-react";
import { type FormEvent, useId, useRef, useState } from "react";
import { toast } from "sonner";
import type { BilledDocument } from "../../../domain/api/billing/documents.ts";
import { priced } from "../../../domain/papers.ts";
import { apiClient } from "../../api/client.ts";
import { PageLink } from "../../records/page-link.tsx";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FormField, FormNotice } from "../../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useRepeatable } from "../repeatable.ts";
import type { Noun } from "./buttons.tsx";
import { loadSenders } from "./senders.ts";

interface SendDialogProps {
  noun: Noun;
  document: BilledDocument;
  onClose: () => void;
  onSent: () => void;
}

export function SendDialog({ noun, document, onClose, onSent }: SendDialogProps) {
  const { id, number, customer_name, total } = document;
  const operations = apiClient[`${noun}s`];
  const usual = useLoad(() => operations.emailDefaults(id), []);
  const ownSender = usual.state === "there" ? usual.value.own_sender : null;
  const senders = useLoad(() => loadSenders(ownSender), [ownSender], { keep: true });
  const [chosen, setChosen] = useState<string | null>(null);
  const [to, setTo] = useState("");
  /** What the user wrote in place of the usual words. */
  const [words, setWords] = useState<{ subject?: string; message?: string }>({});
  const [attaches, setAttaches] = useState(true);
  const [isSending, setSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const repeatable = useRepeatable();
  const refusals = useRef(0);
  const form = useId();

  const isReady = usual.state !== "loading" && senders.state === "there";
  const options = senders.state === "there" ? senders.value.options : [];
  const sender = options.find(({ key }) => key === chosen) ?? options[0];
  const standard = usual.state === "there" ? usual.value : { subject: "", message: "" };
  const { subject = standard.subject, message = standard.message } = words;

  async function send(event: FormEvent) {
    event.preventDefault();
    if (isSending || !isReady || !sender) return;
    setSending(true);
    setProblem(null);
    const typed = { to: to.trim(), subject: subject.trim(), message: message.trim() };
    const given = Object.fromEntries(Object.entries(typed).filter(([, text]) => text));
    const body = repeatable(
      {
        ...given,
        send_via: sender.via,
        ...(sender.via !== "halvery" && { from_email: sender.email }),
        ...(noun === "invoice" && { attach_pdf: attaches }),
      },
      refusals.current,
    );
    try {
      const { pdf_problem } = await operations.send(id, body);
      const from = sender.via === "halvery" ? "Halvery’s address" : sender.email;
      const sent = `${noun === "invoice" ? "Invoice" : "Quote"} sent from ${from}.`;
      if (pdf_problem) toast.warning(`${sent} ${pdf_problem}`, { duration: 15_000 });
      else toast.success(sent);
      onClose();
    } catch (failure) {
      // What was refused is over: the next one is another mail.
      if (Object(failure).code !== "NETWORK") refusals.current += 1;
      setProblem(cleanErrorMessage(failure, `Could not send the ${noun}`));
      setSending(false);
    }
    // Also where it was refused: the page tells what became of it.
    onSent();
  }

  return (
    <Modal
      open
      icon={Send}
      title={`Send this ${noun}`}
      subtitle={[number, customer_name, priced(document, total)].filter(Boolean).join(" · ")}
      dismissable={!isSending}
      onClose={onClose}
      footer={
        <>
          <SecondaryButton disabled={isSending} onClick={onClose}>
            Cancel
          </SecondaryButton>
          <PrimaryButton
            form={form}
            disabled={!isReady || !sender}
            loading={isSending}
            loadingLabel="Sending…"
          >
            Send {noun}
          </PrimaryButton>
        </>
      }
    >
      <form id={form} noValidate onSubmit={send} className="flex flex-col gap-3">
        <FormField label="From" hint={sender?.hint}>
          <SelectInput
            disabled={!sender}
            value={sender?.key}
            onChange={({ target }) => setChosen(target.value)}
          >
            {!sender && <option>{isReady ? "No address yet" : "Loading your addresses…"}</option>}
            {options.map(({ key, label }) => (
              <option key={key} value={key}>
                {label}
              </option>
            ))}
          </SelectInput>
        </FormField>
        {senders.state === "there" && senders.value.isPartial && (
          <FailureLine onRetry={senders.reload} className="text-small text-warning">
            Couldn't load all of your own addresses, so some may be missing from the From list.
          </FailureLine>
        )}
        {isReady && !options.some(({ via }) => via !== "halvery") && (
          <FormNotice tone="warn">
            No email of your own is connected yet
            {sender ? ", so this goes from Halvery’s address, with your name on it" : ""}.{" "}
            <PageLink to="/settings/emailIntegration" className="font-medium underline">
              Connect your email
            </PageLink>{" "}
            so that it comes from you.
          </FormNotice>
        )}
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
              ? "Sits above the invoice in the email. The lines, totals and how to pay follow it."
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
        {problem && <FormNotice tone="danger">{problem}</FormNotice>}
      </form>
    </Modal>
  );
}
