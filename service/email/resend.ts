/** Sends a single email through the user's Resend account instead of a mail server. */
import { readFile } from "node:fs/promises";
import type { SendMailOptions } from "nodemailer";
import { domainOf, findDomain, openResend } from "../campaigns/resend/connection.ts";
import { fromLine } from "../campaigns/resend/from-line.ts";
import type { ResendMail } from "../core/providers/resend.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";

type Person = { address: string; name: string };

/** Uses the id of the message as the key, so that Resend doesn't send it twice. */
export async function sendByResend(
  service: Service,
  account: Account,
  id: string,
  mail: SendMailOptions,
): Promise<void> {
  const { address, name } = mail.from as Person;
  const addresses = (people: unknown) => (people as Person[]).map((person) => person.address);
  const attachments = await Promise.all(
    (mail.attachments ?? []).map(async ({ filename, contentType, path }) => ({
      filename: String(filename),
      content_type: String(contentType),
      content: (await readFile(path as string)).toString("base64"),
    })),
  );
  const copies = addresses(mail.cc);
  const replies = addresses(mail.replyTo);
  const ready = {
    from: fromLine({ from_email: address, from_name: name }),
    to: addresses(mail.to),
    subject: mail.subject ?? "",
    text: String(mail.text ?? ""),
    ...(mail.html && { html: String(mail.html) }),
    ...(copies.length > 0 && { cc: copies }),
    ...(replies.length > 0 && { reply_to: replies }),
    ...(attachments.length > 0 && { attachments }),
  };
  const resend = openResend(service, account);
  // If Resend can't be reached here, the email surely hasn't been sent.
  const domains = await resend.domains();
  if (!findDomain(domains, address)?.verified) {
    throw refuse("RESEND_REFUSED", `${domainOf(address)} isn't verified at Resend yet.`);
  }
  await handToResend(resend, ready, id);
}

/** Tries twice. With the same key, Resend sends the email only once. */
export async function handToResend(
  resend: ReturnType<typeof openResend>,
  mail: ResendMail,
  key: string,
): Promise<void> {
  try {
    await resend.send([mail], key).catch((error) => {
      if (!isOutcomeUnknown(error)) throw error;
      return resend.send([mail], key);
    });
  } catch (error) {
    throw isOutcomeUnknown(error) ? refuse("MAYBE_SENT", (error as Error).message) : error;
  }
}

/** Returns whether it is unknown if Resend has accepted the email. */
const isOutcomeUnknown = (error: unknown) =>
  error instanceof Refusal &&
  error.code === "RESEND_FAILED" &&
  (error.details as { status: number | null }).status === null;
