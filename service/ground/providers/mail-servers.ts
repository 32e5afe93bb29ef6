/** The servers of a mailbox, over IMAP. Both libraries are loaded with their first use. */
import type { ImapFlow } from "imapflow";
import type { MailServers } from "../../../domain/api/email.ts";
import { connectionFailure, imapOptions, type MailLogin } from "../../../domain/mail-servers.ts";
import { Refusal, refuse } from "../refusal.ts";
import { leadsInside } from "./private-network.ts";

export type { ImapFlow };

const NOT_CONNECTED = "It can't be connected to. Check its name, its port and its security.";

/**
 * Why a connection failed. Companies have their mail servers within their own network, where nobody is to find out by
 * the words what else runs there.
 */
export const whyNotConnected = async (host: string, isOwn: boolean, reason: string) =>
  !isOwn && (await leadsInside(host)) ? NOT_CONNECTED : connectionFailure(reason);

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

/** Its details say whether the sign-in was refused: asking again and again could lock the user out. */
function refusalFor(error: unknown, told: string): unknown {
  const { authenticationFailed, responseText, code } = error as Fault;
  // A fault of our own, such as a full disk, is told as one.
  if (!responseText && (!code || code.startsWith("ERR_SQLITE"))) return error;
  const words = authenticationFailed
    ? `The mail server refuses the password: ${responseText || "sign-in failed"}`
    : `The mail server could not be used: ${responseText || told}`;
  return refuse("MAILBOX_FAILED", words, { signInRefused: Boolean(authenticationFailed) });
}
