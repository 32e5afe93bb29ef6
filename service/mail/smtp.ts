/** Hands messages to mail servers, and tells a mail that wasn't taken from one of which nobody knows. */
import type { SendMailOptions } from "nodemailer";
import { connectionFailure, type smtpOptions } from "../../domain/mail-servers.ts";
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
 * isn't. `describe` makes a sentence of the server's reason, for who may know it.
 */
export async function sendBySmtp(
  server: MailServer | ReturnType<typeof smtpOptions>,
  message: SendMailOptions,
  describe = (_reason: string) => "The mail could not be sent. Try again in a few minutes.",
): Promise<Refused[]> {
  const { createTransport } = await loadMailer();
  const transport = createTransport({ ...server, ...PATIENCE });
  let hasLeft = false;
  transport.use("stream", (mail, done) => {
    // It is read once the server has accepted a recipient.
    mail.message.processFunc((text) =>
      text.once("end", () => {
        hasLeft = true;
      }),
    );
    done();
  });
  try {
    const { rejectedErrors = [] } = await transport.sendMail(message);
    return rejectedErrors.map(({ recipient = "", message: reason }) => ({
      address: recipient,
      reason,
    }));
  } catch (error) {
    const { message: reason, responseCode } = error as Error & { responseCode?: number };
    console.error("[mail] The mail server did not take a message:", reason);
    // It was all there, and then the connection broke: the server may have it.
    if (hasLeft && !responseCode) {
      throw refuse("MAYBE_SENT", "The mail server gave no answer. The mail may have been sent.");
    }
    const final = responseCode !== undefined && responseCode >= 500;
    throw refuse("MAIL_NOT_SENT", describe(responseCode ? reason : connectionFailure(reason)), {
      final,
    });
  }
}
