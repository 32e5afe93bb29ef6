/**
 * Connection options for the servers of a mailbox. They require TLS and a valid certificate. Only a server on the
 * user's own computer, such as a provider's bridge, may have its own certificate or no TLS.
 */
import type { MailServers } from "./api/email.ts";

/** `accessToken` replaces the password if the user signed in with the provider. */
export type MailLogin = { user: string; pass: string } | { user: string; accessToken: string };

const CONNECTION_TIMEOUTS = { connectionTimeout: 15_000, greetingTimeout: 15_000 };

/** `isOwn` is false on a shared service, because its own computer doesn't belong to the user. */
export function imapOptions(servers: MailServers, auth: MailLogin, isOwn: boolean) {
  const { imap_host: host, imap_port: port, imap_secure: secure } = servers;
  const isHere = isOwn && isThisComputer(host);
  return {
    ...CONNECTION_TIMEOUTS,
    socketTimeout: 60_000,
    host,
    port,
    secure,
    auth,
    doSTARTTLS: secure || isHere ? undefined : true,
    tls: { rejectUnauthorized: !isHere },
    logger: false as const,
  };
}

export function smtpOptions(servers: MailServers, login: MailLogin, isOwn: boolean) {
  const { smtp_host: host, smtp_port: port, smtp_secure: secure } = servers;
  const isHere = isOwn && isThisComputer(host);
  const auth = "accessToken" in login ? { type: "OAuth2" as const, ...login } : login;
  return {
    ...CONNECTION_TIMEOUTS,
    socketTimeout: 60_000,
    host,
    port,
    secure,
    auth,
    requireTLS: !secure && !isHere,
    tls: { rejectUnauthorized: !isHere },
    isOwn,
  };
}

function isThisComputer(host: string): boolean {
  return ["localhost", "127.0.0.1", "::1"].includes(host.toLowerCase());
}

const FAILURES: [sign: RegExp, words: string][] = [
  [/ENOTFOUND|EAI_AGAIN/, "There is no server of this name, or no internet connection."],
  [/ECONNREFUSED/, "No mail server answers at this port."],
  [
    /EHOSTUNREACH|ENETUNREACH|ETIMEDOUT/,
    "The server can't be reached. Is there an internet connection?",
  ],
  [/wrong version number/, "This port wants STARTTLS in place of SSL/TLS."],
  [/greeting/i, "The server says nothing at this port. It may want SSL/TLS in place of STARTTLS."],
  [/self-signed|unable to verify/, "The server's certificate was issued by nobody known."],
];

/** Explains to the user why a connection failed. */
export const connectionFailure = (message: string): string =>
  FAILURES.find(([sign]) => sign.test(message))?.[1] ?? message;
