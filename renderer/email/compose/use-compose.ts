import { useRef, useState } from "react";
import { toast } from "sonner";
import type { OfferedContact } from "../../../bridge/contract/contacts.ts";
import type { DraftTexts } from "../../../domain/api/email.ts";
import { addressesIn } from "../../../domain/email-text.ts";
import { protectBraces, unprotectBraces } from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useAttachments } from "./attachments.tsx";
import type { ComposeEmailDialogProps } from "./dialog.tsx";
import { createFollowUp } from "./follow-up.tsx";
import { findRecipient } from "./recipient.ts";
import { useRequestId } from "./request-id.ts";
import { sendingTimeLabel } from "./schedule.tsx";
import { describeSendFailure, scheduleError } from "./send-errors.ts";
import { rememberSent, useUnseenAnswers } from "./unseen-answers.tsx";
import { draftName, type UnsentEmail, useUnsentEmail } from "./unsent-email.ts";
import { rememberMailbox, useSender } from "./use-sender.ts";
import { useTemplate } from "./use-template.ts";

export function useCompose(props: ComposeEmailDialogProps) {
  const { inReplyTo, recipientContact, accountId, onSent, onClose } = props;
  const start = useRef(startOf(props)).current;
  const unsent = useUnsentEmail(props.keptAs, start);
  const { email, set, forget } = unsent;
  const attachments = useAttachments(props.initialAttachments);
  const { senders, sender, pickSender, isOtherSender } = useSender({
    accountId,
    contactId: recipientContact?.id,
    address: recipientContact?.email ?? props.initialTo,
    fromEmail: props.draftFromEmail,
  });
  const [draftId, setDraftId] = useState(props.draftId ?? null);
  const [theirs, setTheirs] = useState<Partial<UnsentEmail>>({});
  const [linked, setLinked] = useState<OfferedContact | null>(null);
  const [followUp, setFollowUp] = useState({ isOn: false, days: 3 });
  const [tracksOpens, setTracksOpens] = useState(true);
  const [sendAt, setSendAt] = useState<string | null>(null);
  const [busy, setBusy] = useState<"sending" | "saving" | null>(null);
  /** While the email still goes to the contact that the dialog was opened for, their values fill the placeholders. */
  const isForContact = recipientContact && includesAddress(email.to, recipientContact.email);
  const contact = isForContact ? recipientContact : linked;
  const quoted = props.draftId ? "" : start.body;
  const { idOf, finishIfRefused } = useRequestId();
  const template = useTemplate({ email, set, contact, quoted });
  const unseen = useUnseenAnswers(inReplyTo, props.answersSeenUntil);

  function setTo(to: string) {
    set({ to });
    if (linked && !includesAddress(to, linked.email)) setLinked(null);
  }

  /** Returns whether somebody else has changed the draft, and shows their changes. The next click overwrites them. */
  function showConflict(failure: unknown): boolean {
    if (Object(failure).code === "DRAFT_GONE") setDraftId(null);
    const present = changedMeanwhile<Partial<DraftTexts>>(failure);
    if (!present) return false;
    const { body_text, ...others } = present;
    const changed = { ...others, ...(body_text !== undefined && { body: body_text ?? "" }) };
    unsent.rebase(changed);
    setTheirs(changed);
    return true;
  }

  async function send() {
    const error = scheduleError(sendAt, attachments.items.length > 0);
    if (error) return void toast.error(error);
    setBusy("sending");
    const recipient = await findRecipient(contact, email.to);
    const texts = template.refilled(recipient);
    const filled = recipient.fill({ subject: texts.subject.trim(), body: texts.body });
    const subject = unprotectBraces(filled.subject);
    const files = attachments.items.map(({ filename, size }) => [filename, size]);
    const request_id = idOf({ ...email, sendAt, files }, unsent.keptRequestId());
    unsent.keepRequestId(request_id);
    try {
      if (await unseen.showNew()) return setBusy(null);
      const sent = await apiClient.email.send({
        request_id,
        account_id: sender?.accountId ?? accountId ?? undefined,
        to: email.to.trim(),
        cc: splitAddresses(email.cc),
        bcc: splitAddresses(email.bcc),
        subject,
        body: unprotectBraces(filled.body),
        contact_id: recipient.id,
        in_reply_to: inReplyTo ?? undefined,
        from_email: sender?.fromEmail || undefined,
        from_name: (!isOtherSender && props.draftFromName) || undefined,
        attachments:
          attachments.items.length > 0
            ? attachments.items.map(({ filename, content_type, data_base64 }) => ({
                filename,
                content_type,
                data_base64,
              }))
            : undefined,
        track_opens: tracksOpens && Boolean(sender?.canTrack),
        scheduled_send_at: sendAt ?? undefined,
        draft: draftId ? { id: draftId, before: draftTexts(unsent.stored()) } : undefined,
      });
      rememberSent(sent.email_id);
    } catch (failure) {
      if (finishIfRefused(failure)) unsent.keepRequestId();
      if (!showConflict(failure)) toast.error(describeSendFailure(failure));
      setBusy(null);
      return;
    }
    forget();
    toast.success(
      sendAt
        ? `Email scheduled for ${sendingTimeLabel(sendAt)}. It is under Scheduled until then.`
        : "Email sent.",
    );
    if (sender) rememberMailbox(sender);
    if (followUp.isOn) await createFollowUp(followUp.days, subject, recipient.id);
    onSent();
    onClose();
  }

  async function saveDraft() {
    setBusy("saving");
    try {
      const { filled: _, ...typed } = email;
      const { id } = await apiClient.email.saveDraft({
        ...typed,
        id: draftId,
        account_id: sender?.accountId ?? accountId ?? null,
        contact_id: contact?.id ?? null,
        in_reply_to: inReplyTo ?? null,
        from_email: sender?.fromEmail ?? null,
        ...(isOtherSender && { from_name: null }),
        before: draftId ? draftTexts(unsent.stored()) : undefined,
      });
      setDraftId(id);
      setTheirs({});
      unsent.continueAs(draftName(id));
      toast(
        attachments.items.length > 0
          ? "Draft saved. Attachments are not kept with a draft."
          : "Draft saved.",
      );
      onSent();
    } catch (failure) {
      if (showConflict(failure)) return;
      toast.error(cleanErrorMessage(failure, "Could not save the draft."));
    } finally {
      setBusy(null);
    }
  }

  return {
    email,
    set,
    setTo,
    attachments,
    senders,
    sender,
    pickSender,
    draftId,
    linked: isForContact ? null : linked,
    setLinked,
    followUp,
    setFollowUp,
    tracksOpens,
    setTracksOpens,
    sendAt,
    setSendAt,
    busy,
    template,
    unseenAnswers: unseen.answers,
    theirs,
    takeTheirs() {
      set(theirs);
      setTheirs({});
    },
    send,
    saveDraft,
  };
}

export type Compose = ReturnType<typeof useCompose>;

const draftTexts = ({ to, cc, bcc, subject, body }: UnsentEmail): DraftTexts => ({
  to,
  cc,
  bcc,
  subject,
  body_text: body,
});

const includesAddress = (list: string, address: string | null | undefined) =>
  addressesIn(list).includes(address?.trim().toLowerCase() ?? "");

/** Except in a draft, the first text quotes somebody else, so its placeholders must not be filled in. */
function startOf(props: ComposeEmailDialogProps): UnsentEmail {
  const { draftId, initialSubject = "", initialBody = "" } = props;
  return {
    to: props.initialTo ?? "",
    cc: props.initialCc ?? "",
    bcc: props.initialBcc ?? "",
    subject: draftId ? initialSubject : protectBraces(initialSubject),
    body: draftId ? initialBody : protectBraces(initialBody),
  };
}

const splitAddresses = (text: string): string[] | undefined => {
  const list = text.split(",").flatMap((address) => address.trim() || []);
  return list.length > 0 ? list : undefined;
};
