/** The servers of a mailbox, over IMAP. Both libraries are loaded with their first use. */
import type { ImapFlow } from "imapflow";
import type { MailServers } from "../../../domain/api/email.ts";
import { connectionFailure, imapOptions, type MailLogin } from "../../../domain/mail-servers.ts";
import { Refusal, refuse } from "../refusal.ts";

export type { ImapFlow };

const LONGEST_VISIT = 15 * 60_000;

/** Signs in, does what is to be done, and leaves. Refuses in the server's own words. */
export async function withImap<T>(
  servers: MailServers,
  login: MailLogin,
  isOwn: boolean,
  run: (client: ImapFlow) => Promise<T>,
): Promise<T> {
  const { ImapFlow } = await import("imapflow");
  const client = new ImapFlow({
    ...imapOptions(servers, login, isOwn),
    disableAutoIdle: true,
    // What a hostile server may make us hold in memory.
    maxLiteralSize: 64 * 1024 * 1024,
    maxResponseSize: 96 * 1024 * 1024,
  });
  // Each command under way fails with it, too.
  client.on("error", () => {});
  // A server may say again and again that it is still at work. What was read until then is kept.
  const isOver = setTimeout(() => client.close(), LONGEST_VISIT);
  try {
    await client.connect();
    const result = await run(client);
    await client.logout().catch(() => {});
    return result;
  } catch (error) {
    client.close();
    throw error instanceof Refusal ? error : refusalFor(error);
  } finally {
    clearTimeout(isOver);
  }
}

/** Its details say whether the sign-in was refused: asking again and again could lock the user out. */
function refusalFor(error: unknown): unknown {
  const { authenticationFailed, responseText, message, code } = error as Error & {
    authenticationFailed?: boolean;
    responseText?: string;
    code?: string;
  };
  // A fault of our own, such as a full disk, is told as one.
  if (!responseText && (!code || code.startsWith("ERR_SQLITE"))) return error;
  const words = authenticationFailed
    ? `The mail server refuses the password: ${responseText || "sign-in failed"}`
    : `The mail server could not be used: ${responseText || connectionFailure(message)}`;
  return refuse("MAILBOX_FAILED", words, { signInRefused: Boolean(authenticationFailed) });
}
