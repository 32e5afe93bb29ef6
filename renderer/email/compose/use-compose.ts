/** A letter on its way from the first key to the mail server. */
import { useRef, useState } from "react";
import { toast } from "sonner";
import type { OfferedContact } from "../../../bridge/contract/contacts.ts";
import type { DraftTexts } from "../../../domain/api/email.ts";
import { addressesIn } from "../../../domain/email-text.ts";
import { holdBraces, releaseBraces } from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useAttachments } from "./attachments.tsx";
import type { ComposeEmailDialogProps } from "./dialog.tsx";
import { createFollowUp } from "./follow-up.tsx";
import { draftName, type Letter, useLetter } from "./letter.ts";
import { findReader } from "./reader.ts";
import { describeSendFailure, whyNotAt } from "./refusals.ts";
import { useRequestId } from "./request-id.ts";
import { sendingTimeLabel } from "./schedule.tsx";
import { rememberMailbox, useSender } from "./use-sender.ts";
import { useTemplate } from "./use-template.ts";

export function useCompose(props: ComposeEmailDialogProps) {
  const { inReplyTo, recipientContact, accountId, onSent, onClose } = props;
  const start = useRef(startOf(props)).current;
  const kept = useLetter(props.keptAs, start);
  const { letter, set, settle, forget } = kept;
  const attachments = useAttachments(props.initialAttachments);
  const { senders, sender, pickSender, isOtherSender } = useSender({
    accountId,
    contactId: recipientContact?.id,
    address: recipientContact?.email ?? props.initialTo,
    fromEmail: props.draftFromEmail,
  });
  const [draftId, setDraftId] = useState(props.draftId ?? null);
  const [theirs, setTheirs] = useState<Partial<Letter>>({});
  const [linked, setLinked] = useState<OfferedContact | null>(null);
  const [followUp, setFollowUp] = useState({ isOn: false, days: 3 });
  const [tracksOpens, setTracksOpens] = useState(true);
  const [sendAt, setSendAt] = useState<string | null>(null);
  const [busy, setBusy] = useState<"sending" | "saving" | null>(null);
  /** The one it was opened for, as long as it still goes to them; else who was picked. */
  const isFor = recipientContact && includesAddress(letter.to, recipientContact.email);
  const reader = isFor ? recipientContact : linked;
  const quoted = props.draftId ? "" : start.body;
  const { idOf, noteFailure } = useRequestId();
  const template = useTemplate({ letter, set, reader, quoted });

  function setTo(to: string) {
    set({ to });
    if (linked && !includesAddress(to, linked.email)) setLinked(null);
  }

  /** Whatever became of the draft elsewhere, the next press is a decision. */
  function findOut(failure: unknown): boolean {
    if (Object(failure).code === "DRAFT_GONE") setDraftId(null);
    const present = changedMeanwhile<Partial<DraftTexts>>(failure);
    if (!present) return false;
    const { body_text, ...others } = present;
    const changed = { ...others, ...(body_text !== undefined && { body: body_text ?? "" }) };
    kept.rebase(changed);
    setTheirs(changed);
    return true;
  }

  async function send() {
    const refusal = whyNotAt(sendAt, attachments.items.length > 0);
    if (refusal) return void toast.error(refusal);
    setBusy("sending");
    const found = await findReader(reader, letter.to);
    const { subject: about, body } = template.refilled(found);
    const filled = found.fill({ subject: about.trim(), body });
    const subject = releaseBraces(filled.subject);
    const files = attachments.items.map(({ filename, size }) => [filename, size]);
    const request_id = idOf({ ...letter, sendAt, files }, kept.asked());
    kept.noteAsked(request_id);
    try {
      await apiClient.email.send({
        request_id,
        account_id: sender?.accountId ?? accountId ?? undefined,
        to: letter.to.trim(),
        cc: partsOf(letter.cc),
        bcc: partsOf(letter.bcc),
        subject,
        body: releaseBraces(filled.body),
        contact_id: found.id,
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
        draft: draftId ? { id: draftId, before: storedAs(kept.stored()) } : undefined,
      });
    } catch (failure) {
      if (noteFailure(failure)) kept.noteAsked();
      if (!findOut(failure)) toast.error(describeSendFailure(failure));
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
    if (followUp.isOn) await createFollowUp(followUp.days, subject, found.id);
    onSent();
    onClose();
  }

  async function saveDraft() {
    setBusy("saving");
    try {
      const { filled: _, ...typed } = letter;
      const { id } = await apiClient.email.saveDraft({
        ...typed,
        id: draftId,
        account_id: sender?.accountId ?? accountId ?? null,
        contact_id: reader?.id ?? null,
        in_reply_to: inReplyTo ?? null,
        from_email: sender?.fromEmail ?? null,
        ...(isOtherSender && { from_name: null }),
        before: draftId ? storedAs(kept.stored()) : undefined,
      });
      setDraftId(id);
      setTheirs({});
      settle(draftName(id));
      toast(
        attachments.items.length > 0
          ? "Draft saved. Attachments are not kept with a draft."
          : "Draft saved.",
      );
      onSent();
    } catch (failure) {
      if (findOut(failure)) return;
      toast.error(cleanErrorMessage(failure, "Could not save the draft."));
    } finally {
      setBusy(null);
    }
  }

  return {
    letter,
    set,
    setTo,
    attachments,
    senders,
    sender,
    pickSender,
    draftId,
    linked: isFor ? null : linked,
    setLinked,
    followUp,
    setFollowUp,
    tracksOpens,
    setTracksOpens,
    sendAt,
    setSendAt,
    busy,
    template,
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

const storedAs = ({ to, cc, bcc, subject, body }: Letter): DraftTexts => ({
  to,
  cc,
  bcc,
  subject,
  body_text: body,
});

const includesAddress = (list: string, address: string | null | undefined) =>
  addressesIn(list).includes(address?.trim().toLowerCase() ?? "");

/** All but a draft begins with what somebody else wrote. */
function startOf(props: ComposeEmailDialogProps): Letter {
  const { draftId, initialSubject = "", initialBody = "" } = props;
  return {
    to: props.initialTo ?? "",
    cc: props.initialCc ?? "",
    bcc: props.initialBcc ?? "",
    subject: draftId ? initialSubject : holdBraces(initialSubject),
    body: draftId ? initialBody : holdBraces(initialBody),
  };
}

const partsOf = (text: string): string[] | undefined => {
  const list = text.split(",").flatMap((address) => address.trim() || []);
  return list.length > 0 ? list : undefined;
};
