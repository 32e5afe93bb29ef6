/** Sends emails by SMTP. Errors distinguish emails that were not sent from those that may have been sent. */
import { Readable } from "node:stream";
import type { SendMailOptions } from "nodemailer";
import type { smtpOptions } from "../../../domain/mail-servers.ts";
import type { JobContext } from "../jobs/jobs.ts";
import { whyNotConnected } from "../providers/mail-servers.ts";
import { refuse } from "../refusal.ts";

export interface MailServer {
  /** "smtp://user:password@mail.shop.test:587" */
  url: string;
  requireTLS: boolean;
}

/** A recipient that the server refused. The other recipients got the email. */
export interface RefusedRecipient {
  address: string;
  /** In the server's words. */
  reason: string;
}

/**
 * Matches errors that say that the mailbox has reached its sending limit: the code 5.4.5, or the words of providers
 * that don't use it. A full mailbox of the recipient is something else.
 */
const LIMIT_REACHED =
  /\b[45]\.4\.5\b|\b(daily|hourly|sending|outgoing|submission)\b[\w\s-]*\b(limit|quota)|\b(limit|quota)\b[\w\s]*\bper (day|hour)|too many (e-?mails|messages) (sent|today|per)|SubmissionQuota/i;

/** Matches limits that concern only this email or its recipient. Other emails can still be sent. */
const ABOUT_ONE_EMAIL = /\bsize\b|\breceiv|\b[45]\.(2\.3|3\.4)\b/i;

interface Failure {
  code?: string;
  command?: string;
  response?: string;
  responseCode?: number;
}

/** True if the server would refuse any other email as well. */
const isAboutMailbox = ({ code, command = "", response = "" }: Failure): boolean =>
  code === "EAUTH" ||
  command.startsWith("AUTH") ||
  (LIMIT_REACHED.test(response) && !ABOUT_ONE_EMAIL.test(response));

/** Commands before the server has shown that it is a mail server. */
const CONNECT_COMMANDS = ["CONN", "EHLO", "HELO", "STARTTLS"];

const TIMEOUTS_MS = { connectionTimeout: 10_000, greetingTimeout: 10_000, socketTimeout: 20_000 };

/** Loads the library when it is needed, because most starts of the service send no email. */
export const loadMailer = () => import("nodemailer");

/**
 * Sends an email, and returns the recipients that the server refused. The error code is MAIL_NOT_SENT if the email
 * wasn't sent. It can be tried again unless `details.final` is true. With MAYBE_SENT, better don't try again.
 * `details.mailbox` says that the server would refuse any other email, too. `describe` turns the server's reason into
 * a sentence for people who may read it. `handOver` wraps only the step that can't be undone: from the end of the
 * text until the server's reply.
 */
export async function sendBySmtp(
  server: MailServer | ReturnType<typeof smtpOptions>,
  message: SendMailOptions,
  describe = (_reason: string) => "The mail could not be sent. Try again in a few minutes.",
  handOver: JobContext["handOver"] = (send) => send(),
): Promise<RefusedRecipient[]> {
  const { createTransport } = await loadMailer();
  const transport = createTransport({ ...TIMEOUTS_MS, ...server });
  let handedOver: Promise<RefusedRecipient[]> | undefined;
  let isTextComplete = false;
  /** The library reads the text when the server has accepted a recipient. */
  async function* textWithHandOver(text: Readable) {
    yield* text;
    const begun = Promise.withResolvers<void>();
    handedOver = handOver(() => {
      isTextComplete = true;
      begun.resolve();
      return outcome;
    });
    // If the job was cancelled in the last moment, this throws.
    await Promise.race([begun.promise, handedOver]);
  }
  transport.use("stream", (mail, done) => {
    mail.message.processFunc((text) =>
      Readable.from(textWithHandOver(text), { objectMode: false }),
    );
    done();
  });

  const outcome = transport.sendMail(message).then(
    ({ rejectedErrors = [] }) =>
      rejectedErrors.map(({ recipient = "", message: reason }) => ({ address: recipient, reason })),
    async (error: Error & Failure) => {
      const { message: reason, responseCode } = error;
      console.error("[mail] The mail server did not take a message:", reason);
      // The connection broke after the whole text was sent, so the server may have the email.
      if (isTextComplete && !responseCode) {
        throw refuse("MAYBE_SENT", "The mail server gave no answer. The mail may have been sent.");
      }
      const mailbox = isAboutMailbox(error);
      const final = responseCode !== undefined && responseCode >= 500 && !mailbox;
      const isConnecting = !responseCode || CONNECT_COMMANDS.includes(error.command ?? "");
      const { host = "", isOwn = true } = "url" in server ? {} : server;
      const told = describe(isConnecting ? await whyNotConnected(host, isOwn, reason) : reason);
      // Other jobs for the same server then needn't try it, too (`jobs/attempt.ts`).
      const unreached = !responseCode && isUnreached(error) && hostOf(server);
      throw refuse("MAIL_NOT_SENT", told, { final, mailbox, ...(unreached && { unreached }) });
    },
  );
  await Promise.allSettled([outcome]);
  return handedOver ?? outcome;
}

const isUnreached = ({ code = "" }: { code?: string }): boolean =>
  ["ECONNECTION", "EDNS", "ESOCKET", "ETIMEDOUT"].includes(code);

const hostOf = (server: { url: string } | { host?: string }): string | undefined =>
  "url" in server ? URL.parse(server.url)?.host : server.host;
