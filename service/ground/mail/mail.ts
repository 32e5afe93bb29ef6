/**
 * Halvery's own mails: confirmations, password resets, notices. They go through the mail server that
 * `HALVERY_SMTP_URL` names; without one each becomes a file in `outbox` that only its owner may read.
 */
import { createHash, randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { html } from "hono/html";
import type { SendMailOptions } from "nodemailer";
import type { MailReply } from "../../../domain/api/identity.ts";
import type { Service } from "../service.ts";
import { loadMailer, type MailServer, sendBySmtp } from "./smtp.ts";

export interface OwnMail {
  to: string;
  subject: string;
  /** Paragraphs of plain text. */
  text: string[];
  /** The one thing to do, after the text. */
  link?: {
    label: string;
    url: string;
    /** It may stand in the log where no server sends the mail: it opens nothing that is somebody's already. */
    isLogged?: boolean;
  };
  /** For whom it is written: the recipient sees this name, and a reply goes to them. */
  behalf?: { name: string; email: string };
}

const BUTTON =
  "display:inline-block;padding:10px 18px;border-radius:6px;background:#b91c1c;color:#fff;font-weight:600;text-decoration:none";

/** Refuses when no server accepted the mail, or none said so. */
export async function sendOwnMail(service: Service, mail: OwnMail): Promise<void> {
  const { to, subject, behalf } = mail;
  const from = behalf
    ? { name: `${behalf.name} via Halvery`, address: senderAddress(service) }
    : senderOf(service);
  const message = { from, to, subject, replyTo: behalf?.email, ...(await bodyOf(mail)) };
  const server = ownServer(service);
  if (!server) return keepInOutbox(service, message, mail.link);
  await sendBySmtp(server, message);
}

export function ownServer({ env }: Service): MailServer | undefined {
  const url = env.HALVERY_SMTP_URL;
  // A password must not travel in the clear.
  return url ? { url, requireTLS: new URL(url).username !== "" } : undefined;
}

/** For who waits for a mail that nobody sends. */
export function withoutMailServer(service: Service): string | undefined {
  if (service.env.HALVERY_SMTP_URL) return undefined;
  return service.ownComputer
    ? "Halvery has no mail server on this computer, so the mail waits here."
    : "This service has no mail server. Ask whoever runs it for the link.";
}

/** The reply to who asked for a mail without being signed in. */
export const mailReply = (service: Service): MailReply => ({
  ok: true,
  message: withoutMailServer(service),
  isHere: Boolean(service.env.HALVERY_PROGRAM_KEY) && !service.env.HALVERY_SMTP_URL,
});

export const senderAddress = (service: Service): string =>
  senderOf(service).replace(/^.*<(.*)>$/, "$1");

function senderOf({ env }: Service): string {
  if (env.HALVERY_MAIL_FROM) return env.HALVERY_MAIL_FROM;
  // Mail servers refuse senders that can't be answered; most log in with the address that they send from.
  const login = decodeURIComponent(new URL(env.HALVERY_SMTP_URL || "smtp://localhost").username);
  return `Halvery <${login.includes("@") ? login : "halvery@localhost"}>`;
}

const outboxOf = ({ dataDir }: Service) => join(dataDir, "outbox");

async function keepInOutbox(
  service: Service,
  message: SendMailOptions,
  link: OwnMail["link"],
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
  const name = `${time}${markOf(String(message.to))}${randomUUID().slice(0, 8)}.eml`;
  const file = join(outbox, name);
  writeFileSync(file, raw as Buffer, { mode: 0o600 });
  const told = link?.isLogged ? ` The link in it: ${link.url}` : "";
  console.log(`[mail] No mail server is set. The message to ${message.to} lies in ${file}.${told}`);
}

/** What lies in the outbox for somebody whose account is gone. */
export function forgetMails(service: Service, address: string): void {
  const outbox = outboxOf(service);
  if (!existsSync(outbox)) return;
  const mark = markOf(address);
  for (const name of readdirSync(outbox)) {
    const file = join(outbox, name);
    // Older names don't tell whose it is.
    const isUnmarked = /^\d+-\w{8}\.eml$/.test(name);
    const isTheirs = isUnmarked ? isTo(readFileSync(file, "utf8"), address) : name.includes(mark);
    if (isTheirs) rmSync(file);
  }
}

/** By which the mails to somebody are found among thousands, without their address. */
const markOf = (address: string): string =>
  `-${createHash("sha256").update(address).digest("hex").slice(0, 16)}-`;

const isTo = (mail: string, address: string): boolean =>
  /^To: (.*)$/m
    .exec(mail)?.[1]
    ?.toLowerCase()
    .split(/[\s,<>]+/)
    .includes(address) ?? false;

/** As text and as a page. */
export async function bodyOf({
  text,
  link,
}: Pick<OwnMail, "text" | "link">): Promise<{ text: string; html: string }> {
  const page =
    await html`<div style="max-width:560px;font:15px/1.5 system-ui,sans-serif;color:#231e1a">
    ${text.map((line) => html`<p>${line}</p>`)}
    ${link && html`<p><a href="${link.url}" style="${BUTTON}">${link.label}</a></p>`}
  </div>`;
  return {
    text: [...text, ...(link ? [`${link.label}:\n${link.url}`] : [])].join("\n\n"),
    html: page.toString(),
  };
}
