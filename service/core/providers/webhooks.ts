/**
 * Sends requests to addresses that users choose, for webhooks and workflows:
 *
 *   const { status, reply } = await sendWebhook(service, { url, body, secret, headers: { "X-HV-Event": name } });
 *
 * Sends the causes of the event along. If the receiver is a Halvery account too, this stops two accounts from
 * updating each other for ever. Code that receives such requests reads the causes with `causesIn`, and writes with
 * `causedBy(tx, causes)`.
 *
 * The address is checked at the moment of connecting, and redirects aren't followed, because a name may lead
 * somewhere else a moment later. A shared service never connects to its own network.
 */

import { createHmac } from "node:crypto";
import { lookup } from "node:dns";
import { request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { isIP, type LookupFunction } from "node:net";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { isSurelyNotSent } from "../jobs/attempt.ts";
import { Refusal, refuse, refuseField } from "../refusal.ts";
import type { Service } from "../service.ts";
import { assertAddressAllowed, ownPublicAddresses } from "./private-network.ts";

export interface Post {
  url: string;
  /** "POST" by default. */
  method?: string;
  body: string;
  headers?: Record<string, string>;
  /** Signs the body in the header `X-HV-Signature`. */
  secret?: string;
  causes?: readonly string[];
}

export interface Answer {
  status: number;
  /** The beginning of the reply. */
  reply: string;
}

/** The pauses between tries if nobody accepts the request. After the last one it is given up. */
export const RETRY_DELAYS_MS = [1, 5, 30, 120, 720].map((minutes) => minutes * MINUTE_MS);

const TIMEOUT_MS = 15_000;
const MAX_REPLY_BYTES = 4_096;

/**
 * Sends a request. Any reply counts as delivered, even status 500. Throws with MAYBE_SENT if it is unknown whether
 * the request has arrived.
 */
export async function sendWebhook(service: Service, wanted: Post): Promise<Answer> {
  const url = assertUrlAllowed(service, wanted.url);
  const body = Buffer.from(wanted.body);
  const headers: Record<string, string | number> = {
    "content-type": "application/json",
    "user-agent": "Halvery",
    ...wanted.headers,
    ...(wanted.causes?.length && { [CAUSES]: wanted.causes.join(",") }),
    ...(wanted.secret && { "X-HV-Signature": signatureOf(body, wanted.secret) }),
    "content-length": body.length,
  };
  try {
    return await exchange(service, url, { method: wanted.method ?? "POST", headers, body });
  } catch (error) {
    if (error instanceof Refusal) throw error;
    if (isSurelyNotSent(error)) throw refuse("WEBHOOK_FAILED", `${url.host} can't be reached.`);
    throw refuse("MAYBE_SENT", `${url.host} gave no answer. It may have got this all the same.`);
  }
}

export const signatureOf = (body: Buffer | string, secret: string): string =>
  `sha256=${createHmac("sha256", secret).update(body).digest("hex")}`;

const CAUSES = "X-HV-Causes";

export const causesIn = (headers: Headers): string[] =>
  (headers.get(CAUSES) ?? "")
    .split(",")
    .filter((cause) => /^[\w -]{1,60}$/.test(cause))
    .slice(0, 20);

interface Chat {
  host: RegExp;
  body(line: string): object;
  /** Makes mentions harmless, and links with a hidden target. */
  escape(words: string): string;
}

const ESCAPED: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };
const CHATS: Chat[] = [
  {
    host: /(^|\.)slack\.com$/,
    body: (text) => ({ text }),
    escape: (words) => words.replace(/[&<>]/g, (mark) => ESCAPED[mark] ?? mark),
  },
  {
    host: /(^|\.)discord(app)?\.com$/,
    body: (line) => ({ content: line.slice(0, 2_000) }),
    // An invisible character after the sign stops the mention.
    escape: (words) =>
      words
        .replace(/@(?=everyone|here)/gi, "@\u200b")
        .replace(/<(?=[@#:/])/g, "<\u200b")
        .replace(/[[\]]/g, "\\$&"),
  },
];

const chatAt = (address: string): Chat | undefined => {
  const host = URL.parse(address.trim())?.hostname ?? "";
  return CHATS.find((chat) => chat.host.test(host));
};

/**
 * Returns the body for Slack and Discord, which accept only a line of text, each in its own format. Undefined for
 * other hosts.
 */
export function chatBody(address: string, line: string): string | undefined {
  const body = chatAt(address)?.body(line);
  return body && JSON.stringify(body);
}

/**
 * Returns a function that escapes text from strangers for the chat at this address. The user's own text in a workflow
 * needs no escaping.
 */
export const escapeFor = (address: string): ((words: string) => string) =>
  chatAt(address)?.escape ?? ((words) => words);

/** Checks an address as far as possible without a DNS lookup. `sendWebhook` checks the rest. */
export function assertUrlAllowed(service: Service, address: string): URL {
  const url = URL.parse(address.trim());
  if (!url || !/^https?:$/.test(url.protocol)) {
    throw refuseField("url", "has to be a whole address, such as https://example.com/hook");
  }
  const host = hostOf(url);
  if (isIP(host)) assertAddressAllowed(service, host, portIn(url));
  return url;
}

const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, "");

const portIn = ({ port, protocol }: URL) => Number(port || (protocol === "https:" ? 443 : 80));

/** Looks up a host name and checks its addresses. The connection then uses exactly these. */
const checkedLookup =
  (service: Service, port: number, byName: string[]): LookupFunction =>
  (host, options, done) => {
    lookup(host, { ...options, all: true }, (error, found) => {
      const [first] = found ?? [];
      if (error || !first) return done(error ?? new Error("No address."), []);
      try {
        for (const { address } of found) assertAddressAllowed(service, address, port, byName);
      } catch (refusal) {
        return done(refusal as Error, []);
      }
      if (options.all) done(null, found);
      else done(null, first.address, first.family);
    });
  };

interface Exchange {
  method: string;
  headers: Record<string, string | number>;
  body: Buffer;
}

async function exchange(
  service: Service,
  url: URL,
  { method, headers, body }: Exchange,
): Promise<Answer> {
  const request = url.protocol === "https:" ? requestHttps : requestHttp;
  const byName = await ownPublicAddresses(service);
  // Node doesn't call `lookup` for IP addresses.
  const host = hostOf(url);
  if (isIP(host)) assertAddressAllowed(service, host, portIn(url), byName);
  return new Promise((resolve, reject) => {
    const options = {
      method,
      headers,
      // An old connection would lead to the host's former address.
      agent: false,
      lookup: checkedLookup(service, portIn(url), byName),
      signal: AbortSignal.timeout(TIMEOUT_MS),
    };
    const sent = request(url, options, (response) => {
      const parts: Buffer[] = [];
      let size = 0;
      const finish = () => {
        const reply = Buffer.concat(parts).subarray(0, MAX_REPLY_BYTES).toString();
        resolve({ status: response.statusCode ?? 0, reply });
        sent.destroy();
      };
      response.on("data", (part: Buffer) => {
        parts.push(part);
        size += part.length;
        if (size >= MAX_REPLY_BYTES) finish();
      });
      response.on("end", finish);
      // The status has arrived, so the request has, too.
      response.on("error", finish);
    });
    sent.on("error", reject);
    sent.end(body);
  });
}
