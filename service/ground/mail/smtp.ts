/** Hands messages to mail servers, and tells a mail that wasn't taken from one of which nobody knows. */
import { Readable } from "node:stream";
import type { SendMailOptions } from "nodemailer";
import { connectionFailure, type smtpOptions } from "../../../domain/mail-servers.ts";
import type { Work } from "../jobs/jobs.ts";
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

const PATIENCE = { connectionTimeout: 10_000, greetingTimeout: 10_000, socketTimeout: 20_000 };

/** Loaded with the first mail: few starts of the service send any, and it would slow all of them down. */
export const loadMailer = () => import("nodemailer");

/**
 * Refuses with MAIL_NOT_SENT, which may be tried again unless its details say `final`, or with MAYBE_SENT, which better
 * isn't. `describe` makes a sentence of the server's reason, for who may know it. `handOver` surrounds only what can't be
 * taken back: the end of the text, until the server has answered it.
 */
export async function sendBySmtp(
  server: MailServer | ReturnType<typeof smtpOptions>,
  message: SendMailOptions,
  describe = (_reason: string) => "The mail could not be sent. Try again in a few minutes.",
  handOver: Work["handOver"] = (send) => send(),
): Promise<Refused[]> {
  const { createTransport } = await loadMailer();
  const transport = createTransport({ ...server, ...PATIENCE });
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
    (error: Error & { responseCode?: number }) => {
      const { message: reason, responseCode } = error;
      console.error("[mail] The mail server did not take a message:", reason);
      // It was all there, and then the connection broke: the server may have it.
      if (handedOver && !responseCode) {
        throw refuse("MAYBE_SENT", "The mail server gave no answer. The mail may have been sent.");
      }
      const final = responseCode !== undefined && responseCode >= 500;
      const told = describe(responseCode ? reason : connectionFailure(reason));
      throw refuse("MAIL_NOT_SENT", told, { final });
    },
  );
  await Promise.allSettled([outcome]);
  return handedOver ?? outcome;
}
