/**
 * Sends Halvery's own emails, such as confirmations and password resets, by the mail server in `HALVERY_SMTP_URL`.
 * Without one, each email becomes a file in the folder `outbox`, which only the owner of the service can read.
 */
import { createHash, randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { html, raw } from "hono/html";
import type { SendMailOptions } from "nodemailer";
import type { MailReply } from "../../../domain/api/identity.ts";
import { escapeHtml, linkAddresses } from "../../../domain/email-text.ts";
import type { Service } from "../service.ts";
import { loadMailer, type MailServer, sendBySmtp } from "./smtp.ts";

export interface SystemEmail {
  to: string;
  subject: string;
  text: string[];
  /** A button below the text. */
  link?: {
    label: string;
    url: string;
    /**
     * Allows the link in the log if there is no mail server. Only set it for links that don't open an existing
     * account.
     */
    isLogged?: boolean;
  };
  /** The person for whom the email is sent. The recipient sees this name, and replies go to this person. */
  behalf?: { name: string; email: string };
}

const BUTTON =
  "display:inline-block;padding:10px 18px;border-radius:6px;background:#b91c1c;color:#fff;font-weight:600;text-decoration:none";

/** Throws if no server accepted the email, or if it is unknown. */
export async function sendSystemEmail(service: Service, mail: SystemEmail): Promise<void> {
  const { to, subject, behalf } = mail;
  const from = behalf
    ? { name: `${behalf.name} via Halvery`, address: senderAddress(service) }
    : senderOf(service);
  const message = { from, to, subject, replyTo: behalf?.email, ...(await bodyOf(mail)) };
  const server = systemMailServer(service);
  if (!server) return saveInOutbox(service, message, mail.link);
  await sendBySmtp(server, message);
}

export function systemMailServer({ env }: Service): MailServer | undefined {
  const url = env.HALVERY_SMTP_URL;
  // With a password, the connection has to be encrypted.
  return url ? { url, requireTLS: new URL(url).username !== "" } : undefined;
}

/** Returns the message to show if no email can be sent. */
export function noMailServerMessage(service: Service): string | undefined {
  if (service.env.HALVERY_SMTP_URL) return undefined;
  return service.ownComputer
    ? "Halvery has no mail server on this computer, so the mail waits here."
    : "This service has no mail server. Ask whoever runs it for the link.";
}

/** The reply to a request for an email without a sign-in. */
export const mailReply = (service: Service): MailReply => ({
  ok: true,
  message: noMailServerMessage(service),
  isHere: Boolean(service.env.HALVERY_PROGRAM_KEY) && !service.env.HALVERY_SMTP_URL,
});

export const senderAddress = (service: Service): string =>
  senderOf(service).replace(/^.*<(.*)>$/, "$1");

function senderOf({ env }: Service): string {
  if (env.HALVERY_MAIL_FROM) return env.HALVERY_MAIL_FROM;
  // Mail servers refuse senders without a real address. Most logins are the address from which they send.
  const login = decodeURIComponent(new URL(env.HALVERY_SMTP_URL || "smtp://localhost").username);
  return `Halvery <${login.includes("@") ? login : "halvery@localhost"}>`;
}

const outboxOf = ({ dataDir }: Service) => join(dataDir, "outbox");

async function saveInOutbox(
  service: Service,
  message: SendMailOptions,
  link: SystemEmail["link"],
): Promise<void> {
  const { createTransport } = await loadMailer();
  const { message: raw } = await createTransport({
    streamTransport: true,
    buffer: true,
    newline: "windows",
  }).sendMail(message);
  const outbox = outboxOf(service);
  mkdirSync(outbox, { recursive: true, mode: 0o700 });
  const time = service.now().toISOString().replace(/\D/g, "").slice(0, 14);
  const name = `${time}${recipientMark(String(message.to))}${randomUUID().slice(0, 8)}.eml`;
  const file = join(outbox, name);
  writeFileSync(file, raw as Buffer, { mode: 0o600 });
  const linkNote = link?.isLogged ? ` The link in it: ${link.url}` : "";
  console.log(
    `[mail] No mail server is set. The message to ${message.to} lies in ${file}.${linkNote}`,
  );
}

/** Deletes the emails in the outbox to somebody whose account is deleted. */
export function deleteOutboxMails(service: Service, address: string): void {
  const outbox = outboxOf(service);
  if (!existsSync(outbox)) return;
  const mark = recipientMark(address);
  for (const name of readdirSync(outbox)) {
    const file = join(outbox, name);
    // Older file names don't contain the recipient.
    const isUnmarked = /^\d+-\w{8}\.eml$/.test(name);
    const isTheirs = isUnmarked ? isTo(readFileSync(file, "utf8"), address) : name.includes(mark);
    if (isTheirs) rmSync(file);
  }
}

/** Marks file names by recipient without showing the address. */
const recipientMark = (address: string): string =>
  `-${createHash("sha256").update(address).digest("hex").slice(0, 16)}-`;

const isTo = (mail: string, address: string): boolean =>
  /^To: (.*)$/m
    .exec(mail)?.[1]
    ?.toLowerCase()
    .split(/[\s,<>]+/)
    .includes(address) ?? false;

/** "Move or cancel it:", but no colon after a question. */
export const beforeLink = (label: string): string => (label.endsWith("?") ? label : `${label}:`);

/** For HTML: escapes a text, and makes links of the web addresses in it. */
export const textWithLinks = (text: string) => raw(linkAddresses(escapeHtml(text)));

/** Returns the email as plain text and as HTML. */
export async function bodyOf({
  text,
  link,
}: Pick<SystemEmail, "text" | "link">): Promise<{ text: string; html: string }> {
  const page =
    await html`<div style="max-width:560px;font:15px/1.5 system-ui,sans-serif;color:#231e1a">
    ${text.map((line) => html`<p>${textWithLinks(line)}</p>`)}
    ${link && html`<p><a href="${link.url}" style="${BUTTON}">${link.label}</a></p>`}
  </div>`;
  return {
    text: [...text, ...(link ? [`${beforeLink(link.label)}\n${link.url}`] : [])].join("\n\n"),
    html: page.toString(),
  };
}
