import { Check } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { FilledForNote } from "../../records/messages/filled-template.tsx";
import { MergeFieldPicker } from "../../records/messages/merge-field-picker.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { typeOver } from "../../ui/type-over.ts";
import { SenderSelect } from "../senders.tsx";
import type { ComposeEmailDialogProps } from "./dialog.tsx";
import { EmailRecipientInput } from "./recipient-input.tsx";
import { TemplateButton } from "./template-button.tsx";
import { UnseenAnswers } from "./unseen-answers.tsx";
import type { Compose } from "./use-compose.ts";

interface EmailFieldsProps extends ComposeEmailDialogProps {
  compose: Compose;
}

export function EmailFields(props: EmailFieldsProps) {
  const { compose, initialTo, initialSubject, initialBody, inReplyTo } = props;
  const { email, set, senders, linked, busy, template } = compose;
  const [showsCopies, setShowsCopies] = useState(email.cc !== "" || email.bcc !== "");
  const [focusesCc, setFocusesCc] = useState(false);
  const subject = useRef<HTMLInputElement>(null);
  const body = useRef<HTMLTextAreaElement>(null);
  const isSending = busy === "sending";

  // A reply is written above the quoted text.
  const quotes = useRef(Boolean(initialBody) && !props.draftId);
  useEffect(() => {
    if (quotes.current) body.current?.setSelectionRange(0, 0);
  }, []);

  return (
    <>
      {senders.length > 1 && (
        <Row label="From">
          <SenderSelect
            senders={senders}
            value={compose.sender}
            onChange={compose.pickSender}
            disabled={isSending}
          />
        </Row>
      )}
      <Row label="To">
        <div className="flex items-center gap-2">
          <div className="min-w-0 flex-1">
            <EmailRecipientInput
              label="To"
              value={email.to}
              onChange={compose.setTo}
              onPick={compose.setLinked}
              placeholder="ada@example.com"
              autoFocus={!initialTo}
            />
          </div>
          {!showsCopies && (
            <button
              type="button"
              onClick={() => {
                setShowsCopies(true);
                setFocusesCc(true);
              }}
              className="px-2 font-medium text-second hover:text-ink"
            >
              + Add Cc / Bcc
            </button>
          )}
        </div>
        {linked && (
          <p className="mt-1 flex flex-wrap items-center gap-x-1 text-second text-small">
            <Check size={13} className="mr-1 text-success" />
            Linked to <strong className="font-semibold text-ink">{nameOf(linked)}</strong>— merge
            tags will use this contact.
            <button
              type="button"
              onClick={() => compose.setLinked(null)}
              className="ml-1 underline underline-offset-2 hover:text-ink"
            >
              unlink
            </button>
          </p>
        )}
      </Row>
      {showsCopies && (
        <>
          <Row label="Cc">
            <EmailRecipientInput
              label="Cc"
              value={email.cc}
              autoFocus={focusesCc}
              onChange={(cc) => set({ cc })}
              placeholder="comma-separated emails"
            />
          </Row>
          <Row label="Bcc">
            <EmailRecipientInput
              label="Bcc"
              value={email.bcc}
              onChange={(bcc) => set({ bcc })}
              placeholder="comma-separated emails"
            />
          </Row>
        </>
      )}
      {/* In this order, Tab leads from the subject to the message first, and then to the templates and merge fields. */}
      <div className="grid grid-cols-[4rem_minmax(0,1fr)_auto] gap-y-2">
        <Label>Subject</Label>
        <TextInput
          ref={subject}
          aria-label="Subject"
          placeholder="Subject"
          autoFocus={Boolean(initialTo) && !initialSubject}
          readOnly={isSending}
          value={email.subject}
          onChange={({ target }) => set({ subject: target.value })}
        />
        <TextArea
          ref={body}
          rows={14}
          aria-label="Message"
          placeholder="Write your message…"
          autoFocus={Boolean(initialTo && initialSubject)}
          readOnly={isSending}
          value={email.body}
          onChange={({ target }) => set({ body: target.value })}
          className="col-span-full row-start-3"
        />
        <div className="col-start-3 row-start-1 ml-2 self-center empty:hidden">
          {!inReplyTo && (
            <TemplateButton
              onChoose={(chosen) =>
                template.apply(chosen, (texts) => {
                  typeOver(subject.current, texts.subject);
                  typeOver(body.current, texts.body);
                })
              }
            />
          )}
        </div>
        <div className="col-span-full row-start-2 flex flex-col gap-2">
          <MergeFieldPicker
            label="Merge fields"
            subject={subject}
            onSubject={(edit) => set({ subject: edit(email.subject) })}
            body={body}
            onBody={(edit) => set({ body: edit(email.body) })}
          />
          <TheirChanges form={compose} />
          <UnseenAnswers answers={compose.unseenAnswers} />
          {template.filledForOther && <FilledForNote name={template.filledForOther} />}
        </div>
      </div>
    </>
  );
}

interface Person {
  first_name: string | null;
  last_name: string | null;
  email: string | null;
}

const nameOf = ({ first_name, last_name, email }: Person) =>
  `${first_name ?? ""} ${last_name ?? ""}`.trim() || email;

const Label = ({ children }: { children: string }) => (
  <span className="w-16 shrink-0 pt-2 text-second text-small max-md:pt-3.5">{children}</span>
);

const Row = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex items-start">
    <Label>{label}</Label>
    <div className="min-w-0 flex-1">{children}</div>
  </div>
);
