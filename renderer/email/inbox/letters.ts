/** What the dialog for writing begins with: an answer, a forwarded letter, or a draft. */
import { toast } from "sonner";
import type { EmailAttachment, EmailMessage } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { parseTimestamp } from "../../ui/dates.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import type { ComposeEmailDialogProps } from "../compose/dialog.tsx";
import { draftName } from "../compose/letter.ts";
import { parseAddressList } from "../message/addresses.ts";
import { takePictures } from "../message/letter-pictures.ts";

export type Letter = Omit<ComposeEmailDialogProps, "open" | "onClose" | "onSent">;

export type ReplyMode = "reply" | "replyAll" | "forward";

/**
 * Of a conversation, the letter that is answered: the last one, unless that went to nobody who has written here, as when a
 * question was passed on to a supplier.
 */
export function answeredOf(messages: readonly EmailMessage[]): EmailMessage {
  const last = messages.at(-1) as EmailMessage;
  const received = messages.filter(({ direction }) => direction === "inbound");
  const isToWriter = replyRecipients(last).some((address) => writerAt(received, address));
  return isToWriter ? last : (received.at(-1) ?? last);
}

/** Who gets the answer. */
export function answeredName(messages: readonly EmailMessage[]): string {
  const [address = ""] = replyRecipients(answeredOf(messages));
  return writerAt(messages, address)?.from_name || address;
}

const writerAt = (messages: readonly EmailMessage[], address: string) =>
  messages.findLast(
    (message) =>
      message.direction === "inbound" &&
      [message.from_address, ...replyRecipients(message)].some(
        (one) => one?.toLowerCase() === address.toLowerCase(),
      ),
  );

/** `own` are the user's addresses, which an answer to all leaves out. */
export function replyTo(message: EmailMessage, toAll: boolean, own: readonly string[]): Letter {
  const { subject, message_id, account_id, contact_id, thread_id } = message;
  const to = replyRecipients(message);
  const cc = toAll ? otherRecipients(message, [...own, ...to]) : [];
  return {
    // By the conversation, so that a half-written answer is still there when the customer has written again.
    keptAs: ["email answer", thread_id, ...to, "cc", ...cc].join(" ").toLowerCase(),
    initialTo: to.join(", "),
    initialCc: cc.join(", ") || undefined,
    initialSubject: subject?.startsWith("Re:") ? subject : `Re: ${subject ?? ""}`.trim(),
    inReplyTo: message_id,
    accountId: account_id,
    // Others may have the same address.
    recipientContact: contact_id ? { id: contact_id, email: to[0] } : undefined,
  };
}

function replyRecipients({ direction, reply_to, from_address, to_addresses }: EmailMessage) {
  if (direction === "outbound") return parseAddressList(to_addresses);
  const wanted = parseAddressList(reply_to);
  return wanted.length > 0 ? wanted : [from_address ?? ""].filter(Boolean);
}

function otherRecipients(message: EmailMessage, without: readonly string[]): string[] {
  const { direction, to_addresses, cc_addresses } = message;
  const left = new Set(without.map((address) => address.toLowerCase()));
  const all = [
    ...(direction === "inbound" ? parseAddressList(to_addresses) : []),
    ...parseAddressList(cc_addresses),
  ];
  return [...new Set(all)].filter((address) => !left.has(address.toLowerCase()));
}

export async function forward(message: EmailMessage): Promise<Letter> {
  const files = message.has_attachments ? await attachmentsOf(message.id) : [];
  const { subject, from_name, from_address, received_at, to_addresses, account_id } = message;
  const date = new Date(parseTimestamp(received_at) ?? 0).toLocaleString();
  return {
    keptAs: `email forwarded ${message.id}`,
    initialSubject: /^fwd:/i.test(subject ?? "") ? `${subject}` : `Fwd: ${subject ?? ""}`.trim(),
    initialBody: [
      "",
      "",
      "---------- Forwarded message ----------",
      `From: ${from_name && from_address ? `${from_name} <${from_address}>` : (from_address ?? "")}`,
      `Date: ${date}`,
      `Subject: ${subject ?? ""}`,
      `To: ${parseAddressList(to_addresses).join(", ")}`,
      "",
      await textOf(message),
    ].join("\n"),
    initialAttachments: [...(await picturesOf(message.id)), ...files],
    accountId: account_id,
  };
}

/** Those within the text go along beside it: what is written here is plain. */
async function picturesOf(messageId: string): Promise<File[]> {
  const { body_html } = await apiClient.email.messageBody(messageId);
  const { pictures } = takePictures(body_html ?? "");
  return pictures.map((picture, place) => {
    const name = `picture-${place + 1}.${picture.type.split("/")[1]}`;
    return new File([picture], name, { type: picture.type });
  });
}

/** Those that can't be had are named, and the rest goes along. */
async function attachmentsOf(messageId: string): Promise<File[]> {
  const waiting = toast.loading("Getting the attachments…");
  try {
    const listed = await apiClient.email.listAttachments(messageId);
    const files = await Promise.all(listed.map(fileOf));
    return files.filter((file) => file !== null);
  } finally {
    toast.dismiss(waiting);
  }
}

async function fileOf({ id, filename, content_type }: EmailAttachment): Promise<File | null> {
  try {
    const bytes = await apiClient.email.attachmentBytes(id);
    return new File([new Uint8Array(bytes)], filename, { type: content_type ?? undefined });
  } catch (failure) {
    toast.error(`Could not attach ${filename}: ${cleanErrorMessage(failure)}`);
    return null;
  }
}

/** The draft that a conversation ends with. */
export async function openDraft(threadId: string, messageId: string): Promise<Letter> {
  const messages = await apiClient.email.threadMessages(threadId);
  const draft = messages.find(({ id }) => id === messageId) ?? messages.at(-1);
  if (!draft) {
    throw new Error(
      "This draft could not be found. It may have been sent or deleted on another device.",
    );
  }
  const list = (json: string | null) => parseAddressList(json).join(", ");
  return {
    keptAs: draftName(draft.id),
    draftId: draft.id,
    initialTo: list(draft.to_addresses),
    initialCc: list(draft.cc_addresses) || undefined,
    initialBcc: list(draft.bcc_addresses) || undefined,
    initialSubject: draft.subject ?? "",
    initialBody: await textOf(draft),
    accountId: draft.account_id,
    inReplyTo: draft.in_reply_to ?? undefined,
    draftFromEmail: draft.from_address ?? undefined,
    draftFromName: draft.from_name ?? undefined,
  };
}

/** Some letters say everything in their designed version alone. */
async function textOf({ id, body_text }: EmailMessage): Promise<string> {
  if (body_text) return body_text;
  const { body_html } = await apiClient.email.messageBody(id);
  return htmlToPlainText(body_html);
}

function htmlToPlainText(html: string | null): string {
  if (!html) return "";
  const broken = html.replace(/<(?:br|\/p|\/div|\/li|\/h\d)[^<>]*>/gi, "$&\n");
  const { body } = new DOMParser().parseFromString(broken, "text/html");
  for (const unseen of body.querySelectorAll("style, script")) unseen.remove();
  return (body.textContent ?? "").replace(/\n{3,}/g, "\n\n").trim();
}
