/** Prepares the compose dialog for a reply, a forwarded email or a draft. */
import { toast } from "sonner";
import type { EmailAttachment, EmailMessage } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { parseTimestamp } from "../../ui/dates.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import type { ComposeEmailDialogProps } from "../compose/dialog.tsx";
import { draftName } from "../compose/unsent-email.ts";
import { parseAddressList } from "../message/addresses.ts";
import { extractPictures } from "../message/embedded-pictures.ts";

export type ComposeOptions = Omit<ComposeEmailDialogProps, "open" | "onClose" | "onSent">;

export type ReplyMode = "reply" | "replyAll" | "forward";

/**
 * Returns the email that a reply answers. This is the last one, unless it only went to people who haven't written in this
 * conversation. For example, the user may have forwarded a customer's question to a supplier.
 */
export function messageToAnswer(all: readonly EmailMessage[]): EmailMessage {
  const fromPeople = all.filter((message) => !isFromMailServer(message));
  const messages = fromPeople.length > 0 ? fromPeople : all;
  const last = messages.at(-1) as EmailMessage;
  const received = messages.filter(({ direction }) => direction === "inbound");
  const isToWriter = replyRecipients(last).some((address) => lastMessageFrom(received, address));
  return isToWriter ? last : (received.at(-1) ?? last);
}

/** Mail servers write from these addresses that an email couldn't be delivered. */
const isFromMailServer = ({ direction, from_address }: EmailMessage) =>
  direction === "inbound" && /^(mailer-daemon|postmaster)@/i.test(from_address ?? "");

export function replyRecipientName(messages: readonly EmailMessage[]): string {
  const [address = ""] = replyRecipients(messageToAnswer(messages));
  return lastMessageFrom(messages, address)?.from_name || address;
}

const lastMessageFrom = (messages: readonly EmailMessage[], address: string) =>
  messages.findLast(
    (message) =>
      message.direction === "inbound" &&
      [message.from_address, ...replyRecipients(message)].some(
        (candidate) => candidate?.toLowerCase() === address.toLowerCase(),
      ),
  );

/** `shown` is the conversation as the user sees it. `own` are the user's addresses, which a reply to all leaves out. */
export function replyOptions(
  shown: readonly EmailMessage[],
  toAll: boolean,
  own: readonly string[],
): ComposeOptions {
  const message = messageToAnswer(shown);
  const { subject, message_id, account_id, contact_id, thread_id } = message;
  const to = replyRecipients(message);
  const cc = toAll ? otherRecipients(message, [...own, ...to]) : [];
  return {
    // Uses the id of the conversation, so that an unsent reply is still there when the customer has written again.
    keptAs: ["email answer", thread_id, ...to, "cc", ...cc].join(" ").toLowerCase(),
    initialTo: to.join(", "),
    initialCc: cc.join(", ") || undefined,
    initialSubject: subject?.startsWith("Re:") ? subject : `Re: ${subject ?? ""}`.trim(),
    inReplyTo: message_id,
    answersSeenUntil: shown
      .flatMap(({ direction, sent_at }) => (direction === "outbound" && sent_at) || [])
      .sort()
      .at(-1),
    accountId: account_id,
    // The id is needed, because several contacts may have this address.
    recipientContact: contact_id ? { id: contact_id, email: to[0] } : undefined,
  };
}

function replyRecipients({ direction, reply_to, from_address, to_addresses }: EmailMessage) {
  if (direction === "outbound") return parseAddressList(to_addresses);
  const wanted = parseAddressList(reply_to);
  return wanted.length > 0 ? wanted : [from_address ?? ""].filter(Boolean);
}

function otherRecipients(message: EmailMessage, excluded: readonly string[]): string[] {
  const { direction, to_addresses, cc_addresses } = message;
  const excludedSet = new Set(excluded.map((address) => address.toLowerCase()));
  const all = [
    ...(direction === "inbound" ? parseAddressList(to_addresses) : []),
    ...parseAddressList(cc_addresses),
  ];
  return [...new Set(all)].filter((address) => !excludedSet.has(address.toLowerCase()));
}

export async function forwardOptions(message: EmailMessage): Promise<ComposeOptions> {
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

/** Returns the embedded pictures as attachments, because the forwarded text is plain. */
async function picturesOf(messageId: string): Promise<File[]> {
  const { body_html } = await apiClient.email.messageBody(messageId);
  const { pictures } = extractPictures(body_html ?? "");
  return pictures.map((picture, i) => {
    const name = `picture-${i + 1}.${picture.type.split("/")[1]}`;
    return new File([picture], name, { type: picture.type });
  });
}

/** Loads the attachments. If one fails, shows its name and returns the others. */
async function attachmentsOf(messageId: string): Promise<File[]> {
  const notice = toast.loading("Getting the attachments…");
  try {
    const listed = await apiClient.email.listAttachments(messageId);
    const files = await Promise.all(listed.map(fileOf));
    return files.filter((file) => file !== null);
  } finally {
    toast.dismiss(notice);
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

/** Loads the draft at the end of a conversation. */
export async function draftOptions(threadId: string, messageId: string): Promise<ComposeOptions> {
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

/** Some emails have no plain text, only HTML. */
async function textOf({ id, body_text }: EmailMessage): Promise<string> {
  if (body_text) return body_text;
  const { body_html } = await apiClient.email.messageBody(id);
  return htmlToPlainText(body_html);
}

function htmlToPlainText(html: string | null): string {
  if (!html) return "";
  const withLineBreaks = html.replace(/<(?:br|\/p|\/div|\/li|\/h\d)[^<>]*>/gi, "$&\n");
  const { body } = new DOMParser().parseFromString(withLineBreaks, "text/html");
  for (const hidden of body.querySelectorAll("style, script")) hidden.remove();
  return (body.textContent ?? "").replace(/\n{3,}/g, "\n\n").trim();
}
