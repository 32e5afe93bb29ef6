/** Hands messages to mail servers, and tells a mail that wasn't taken from one of which nobody knows. */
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

/** Of several recipients, those that the server has refused; the others got the mail. */
export interface Refused {
  address: string;
  /** In the server's words. */
  reason: string;
}

/** "5.4.5", and what providers say who have no number for it. That a recipient's mailbox is full is another matter. */
const ENOUGH =
  /\b[45]\.4\.5\b|\b(daily|hourly|sending|outgoing|submission)\b[\w\s-]*\b(limit|quota)|\b(limit|quota)\b[\w\s]*\bper (day|hour)|too many (e-?mails|messages) (sent|today|per)|SubmissionQuota/i;

/** A limit that only this letter, or its recipient, has reached: others still leave. */
const OF_ONE = /\bsize\b|\breceiv|\b[45]\.(2\.3|3\.4)\b/i;

interface Failure {
  code?: string;
  command?: string;
  response?: string;
  responseCode?: number;
}

/** The password is refused, or all that would be sent for now. */
const isAboutMailbox = ({ code, command = "", response = "" }: Failure): boolean =>
  code === "EAUTH" ||
  command.startsWith("AUTH") ||
  (ENOUGH.test(response) && !OF_ONE.test(response));

/** What stands there may be no mail server at all. */
const GREETINGS = ["CONN", "EHLO", "HELO", "STARTTLS"];

const PATIENCE = { connectionTimeout: 10_000, greetingTimeout: 10_000, socketTimeout: 20_000 };

/** Loaded with the first mail: few starts of the service send any, and it would slow all of them down. */
export const loadMailer = () => import("nodemailer");

/**
 * Refuses with MAIL_NOT_SENT, which may be tried again unless its details say `final`, or with MAYBE_SENT, which better
 * isn't. Where they say `mailbox`, any other letter would be refused, too. `describe` makes a sentence of the server's
 * reason, for who may know it. `handOver` surrounds only what can't be taken back: the end of the text, until the server
 * has answered it.
 */
export async function sendBySmtp(
  server: MailServer | ReturnType<typeof smtpOptions>,
  message: SendMailOptions,
  describe = (_reason: string) => "The mail could not be sent. Try again in a few minutes.",
  handOver: JobContext["handOver"] = (send) => send(),
): Promise<Refused[]> {
  const { createTransport } = await loadMailer();
  const transport = createTransport({ ...PATIENCE, ...server });
  let handedOver: Promise<Refused[]> | undefined;
  /** It is read once the server has accepted a recipient. */
  async function* leaving(text: Readable) {
    yield* text;
    const begun = Promise.withResolvers<void>();
    handedOver = handOver(() => {
      begun.resolve();
      return outcome;
    });
    // Taken back in the last moment, it breaks off here.
    await Promise.race([begun.promise, handedOver]);
  }
  transport.use("stream", (mail, done) => {
    mail.message.processFunc((text) => Readable.from(leaving(text), { objectMode: false }));
    done();
  });

  const outcome = transport.sendMail(message).then(
    ({ rejectedErrors = [] }) =>
      rejectedErrors.map(({ recipient = "", message: reason }) => ({ address: recipient, reason })),
    async (error: Error & Failure) => {
      const { message: reason, responseCode } = error;
      console.error("[mail] The mail server did not take a message:", reason);
      // It was all there, and then the connection broke: the server may have it.
      if (handedOver && !responseCode) {
        throw refuse("MAYBE_SENT", "The mail server gave no answer. The mail may have been sent.");
      }
      const mailbox = isAboutMailbox(error);
      const final = responseCode !== undefined && responseCode >= 500 && !mailbox;
      const isConnecting = !responseCode || GREETINGS.includes(error.command ?? "");
      const { host = "", isOwn = true } = "url" in server ? {} : server;
      const told = describe(isConnecting ? await whyNotConnected(host, isOwn, reason) : reason);
      // Others that wait for the same server needn't each find out (`jobs/attempt.ts`).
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
