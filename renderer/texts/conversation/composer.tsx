import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { SmsThread } from "../../../bridge/contract/texts.ts";
import type { Contact } from "../../../domain/api/contacts.ts";
import type { TwilioNumber } from "../../../domain/api/phone.ts";
import { fillIfSafe, fillTemplateVariables } from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { SetupNotice } from "../../dashboard/index.ts";
import { FromNumberPicker, senderNumber } from "../../records/messages/from-number.tsx";
import { mergeValuesOf, ownTemplateOptions } from "../../records/messages/merge-fields.ts";
import { usePhoneNumbers } from "../../records/messages/sms-status.ts";
import { TextLength } from "../../records/messages/text-length.tsx";
import { PrimaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { FIELD_CLASS } from "../../ui/input.tsx";
import { readPhone } from "../../ui/phone.ts";
import { typeOver } from "../../ui/type-over.ts";
import { AddPictureButton, PictureStrip, usePictureDrop } from "../pictures/strip.tsx";
import { useSmsPictures } from "../pictures/use-pictures.ts";
import { showSendError } from "../send-error.ts";
import { AddContactPrompt } from "./add-contact.tsx";
import { OptOutNotice } from "./opt-out-notice.tsx";
import { TemplateButton } from "./template-button.tsx";
import type { UnseenAnswers } from "./unseen-answers.ts";
import { useTextDraft } from "./use-text-draft.ts";

interface ComposerProps {
  thread: SmsThread;
  contact: Contact | null;
  /** False until the conversation and the contact have loaded. They decide where a text goes, so it waits for them. */
  isReady: boolean;
  /** The user's number that sends the message, unless the contact has a preferred number. */
  ownNumber: string | null;
  unseenAnswers: UnseenAnswers;
  autoFocus: boolean;
  /** Also called if sending failed, because the conversation then shows the message with the reason. */
  onSent: () => void;
}

export function Composer(props: ComposerProps) {
  const { contact_id, phone } = props.thread;
  const numbers = usePhoneNumbers();
  if (!numbers) return <div className="h-25" />;
  // Short codes and company names can't receive replies.
  if (!contact_id && !readPhone(phone ?? "")) {
    return <p className="pb-6 text-center text-muted">This sender can’t be answered by text.</p>;
  }
  return (
    <div data-composer className="pb-6">
      {numbers.length > 0 ? <WriteBox {...props} numbers={numbers} /> : <SetupNotice need="sms" />}
    </div>
  );
}

interface WriteBoxProps extends ComposerProps {
  numbers: readonly TwilioNumber[];
}

function WriteBox(props: WriteBoxProps) {
  const { thread, contact, isReady, numbers, ownNumber, unseenAnswers, autoFocus, onSent } = props;
  const { contact_id: contactId, phone, first_name, last_name } = thread;
  const draft = useTextDraft(thread);
  const [fromId, setFromId] = useState<string | null>(null);
  const [isSending, setSending] = useState(false);
  const [isToBeSent, setToBeSent] = useState(false);
  const preferredId =
    contact?.preferred_twilio_number_id ??
    numbers.find(({ phone_number }) => phone_number === ownNumber)?.id;
  const sender = senderNumber(numbers, fromId, preferredId);
  const pictures = useSmsPictures(phone, sender?.phone_number);
  const drop = usePictureDrop(pictures);
  const area = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (!autoFocus) return;
    area.current?.focus();
    // Put the cursor after the unsent text.
    area.current?.setSelectionRange(area.current.value.length, area.current.value.length);
  }, [autoFocus]);

  const isEmpty = draft.text.trim() === "" && pictures.items.length === 0;
  const canSend = !isEmpty && !isSending && !pictures.uploading && contactId !== null && phone;

  async function fillFields(text: string, fill = fillTemplateVariables) {
    const values = await mergeValuesOf(contactId, { first_name, last_name, phone });
    return fill(text, values, ownTemplateOptions());
  }
  async function send() {
    setToBeSent(Boolean(canSend) && !isReady);
    if (!canSend || !isReady) return;
    setSending(true);
    const { text } = draft;
    // Empty the field at once, so that the user can type the next message meanwhile.
    draft.set("");
    let mayBeSent = true;
    try {
      await unseenAnswers.assertNone();
      const body = text.includes("{{") ? await fillFields(text) : text;
      const { mediaIds } = pictures;
      const sent = await apiClient.sms.send(phone, body, contactId, sender?.id, null, mediaIds);
      unseenAnswers.ignore(sent.id);
    } catch (failure) {
      mayBeSent = showSendError(failure);
    }
    if (!mayBeSent) draft.putBack(text);
    // Remove only these, because the user may have added others for the next message.
    else for (const { key } of pictures.items) pictures.remove(key);
    setSending(false);
    onSent();
  }
  useEffect(() => {
    if (isReady && isToBeSent) send();
  }, [isReady]);
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    send();
  }

  const box = (
    <div
      {...drop.props}
      className={classes(
        FIELD_CLASS,
        "@container flex flex-col gap-2 p-3",
        drop.isOver && "border-accent! border-dashed bg-accent-soft",
      )}
    >
      <PictureStrip pictures={pictures} />
      <textarea
        ref={area}
        value={draft.text}
        onChange={(event) => draft.set(event.target.value)}
        onKeyDown={onKeyDown}
        aria-label="Message"
        placeholder={`Message ${first_name || "them"}…`}
        className="field-sizing-content max-h-40 min-h-10 w-full resize-none bg-transparent leading-5 outline-none"
      />
      {!contactId && phone && <AddContactPrompt phone={phone} onAdded={onSent} />}
      <div className="-mr-1 -mb-1 -ml-2 flex items-center gap-1">
        <FromNumberPicker
          numbers={numbers}
          sender={sender}
          onChange={setFromId}
          disabled={isSending}
        />
        <TemplateButton
          disabled={isSending}
          onChoose={async ({ body }) => {
            // Without a contact, the placeholders stay until the message is sent.
            typeOver(area.current, contactId ? await fillFields(body, fillIfSafe) : body);
            area.current?.focus();
          }}
        />
        <AddPictureButton
          pictures={pictures}
          disabled={isSending}
          className="@max-[470px]:[&>span]:sr-only"
        />
        <span className="mr-2 ml-auto flex min-w-0">
          <TextLength text={draft.text} />
        </span>
        <PrimaryButton
          type="button"
          size="sm"
          loading={isSending || isToBeSent}
          loadingLabel="Sending…"
          disabled={!canSend}
          onClick={send}
        >
          Send
        </PrimaryButton>
      </div>
    </div>
  );
  if (!contact?.unsubscribed_channels?.includes("sms")) return box;
  return (
    <OptOutNotice contact={contact} phone={phone}>
      {box}
    </OptOutNotice>
  );
}
