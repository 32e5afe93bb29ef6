/** Connects to mailboxes by IMAP. The library is loaded when it is first used. */
import type { ImapFlow } from "imapflow";
import type { MailServers } from "../../../domain/api/email.ts";
import { connectionFailure, imapOptions, type MailLogin } from "../../../domain/mail-servers.ts";
import { Refusal, refuse } from "../refusal.ts";
import { isInternalHost } from "./private-network.ts";

export type { ImapFlow };

const NOT_CONNECTED = "It can't be connected to. Check its name, its port and its security.";

/**
 * Returns why a connection failed. Within the service's own network the reason isn't shown, because it would tell
 * users what else runs there.
 */
export const whyNotConnected = async (host: string, isOwn: boolean, reason: string) =>
  !isOwn && (await isInternalHost(host)) ? NOT_CONNECTED : connectionFailure(reason);

const MAX_CONNECTION_MS = 15 * 60_000;

/** Signs in, calls `run`, and signs out. Errors contain the server's own words. */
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
    // Limits the memory that a hostile server can use.
    maxLiteralSize: 64 * 1024 * 1024,
    maxResponseSize: 96 * 1024 * 1024,
  });
  // Running commands fail with the same error, so ignore it here.
  client.on("error", () => {});
  // A server may claim for ever that it is still working. Data that was read before is kept.
  const isOver = setTimeout(() => client.close(), MAX_CONNECTION_MS);
  let isConnected = false;
  try {
    await client.connect();
    isConnected = true;
    const result = await run(client);
    await client.logout().catch(() => {});
    return result;
  } catch (error) {
    client.close();
    if (error instanceof Refusal) throw error;
    const { imap_host: host } = servers;
    const { authenticationFailed, message } = error as Fault;
    if (isConnected || authenticationFailed) throw refusalFor(error, connectionFailure(message));
    const words = await whyNotConnected(host, isOwn, message);
    throw words === NOT_CONNECTED
      ? refuse("MAILBOX_FAILED", `The mail server could not be used: ${words}`)
      : refusalFor(error, words);
  } finally {
    clearTimeout(isOver);
  }
}

type Fault = Error & { authenticationFailed?: boolean; responseText?: string; code?: string };

/** `signInRefused` in the details stops further tries, because they could lock the user out. */
function refusalFor(error: unknown, told: string): unknown {
  const { authenticationFailed, responseText, code } = error as Fault;
  // An error of the service itself, such as a full disk, stays as it is.
  if (!responseText && (!code || code.startsWith("ERR_SQLITE"))) return error;
  const words = authenticationFailed
    ? `The mail server refuses the password: ${responseText || "sign-in failed"}`
    : `The mail server could not be used: ${responseText || told}`;
  return refuse("MAILBOX_FAILED", words, { signInRefused: Boolean(authenticationFailed) });
}
