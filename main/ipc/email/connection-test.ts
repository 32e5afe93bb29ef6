/** Tests the servers of a mailbox by signing in. Nothing is stored or sent. */
import type { ConnectionTest, MailboxLogin } from "../../../bridge/contract/email.ts";
import { connectionFailure, imapOptions, smtpOptions } from "../../../domain/mail-servers.ts";

const IS_LOGIN_FAILURE = /auth|credential|login|invalid|password/i;
const LOGIN_FAILURE =
  "Authentication failed — check your username and password. Gmail, Yahoo and iCloud with 2-factor enabled need an app password, not your normal password.";

export async function testEmailConnection(login: MailboxLogin): Promise<ConnectionTest> {
  const imap = await errorTextOf(() => testImap(login));
  if (imap !== null) {
    const reason = IS_LOGIN_FAILURE.test(imap) ? LOGIN_FAILURE : imap;
    return { ok: false, message: `IMAP: ${reason || "connection failed"}` };
  }
  const smtp = await errorTextOf(() => testSmtp(login));
  if (smtp !== null) return { ok: false, message: `SMTP: ${smtp || "connection failed"}` };
  return { ok: true };
}

async function errorTextOf(run: () => Promise<void>): Promise<string | null> {
  try {
    await run();
    return null;
  } catch (error) {
    // If the server refuses the sign-in, the library's message is only "Command failed". `responseText` says more.
    const { message, responseText, authenticationFailed } = error as Error & {
      responseText?: string;
      authenticationFailed?: boolean;
    };
    if (authenticationFailed) return `Authentication failed: ${responseText ?? message}`;
    return responseText || connectionFailure(message ?? "");
  }
}

async function testImap(login: MailboxLogin): Promise<void> {
  const { ImapFlow } = await import("imapflow");
  const { username: user, password: pass } = login;
  const client = new ImapFlow(imapOptions(login, { user, pass }, true));
  client.on("error", ({ code, message }: Error & { code?: string }) =>
    console.error(`[email] testImap: IMAP socket error (${code ?? "no-code"}): ${message}`),
  );
  try {
    await client.connect();
    (await client.getMailboxLock("INBOX")).release();
  } finally {
    await client.logout().catch(() => {});
  }
}

async function testSmtp(login: MailboxLogin): Promise<void> {
  const { createTransport } = await import("nodemailer");
  const { username: user, password: pass } = login;
  const transport = createTransport(smtpOptions(login, { user, pass }, true));
  try {
    await transport.verify();
  } finally {
    transport.close();
  }
}
