/**
 * Posts to addresses that users choose: of their webhooks, and of workflows.
 *
 *   const { status, reply } = await post(service, { url, body, secret, headers: { "X-HV-Event": name } });
 *
 * With the causes of what it tells, it goes on where the receiver is an account, too: two that copy records to and fro
 * stop. Whoever takes in posts reads them with `causesIn`, and writes with `causedBy(tx, causes)`.
 *
 * The address is looked up and checked in the moment of connecting, and no redirect is followed: what a name leads to may
 * change in between. On a shared service nothing within its network can be reached.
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
import { addressesByName, assertAllowed } from "./private-network.ts";

export interface Post {
  url: string;
  /** "POST" without one. */
  method?: string;
  body: string;
  headers?: Record<string, string>;
  /** Signs the body, as `X-HV-Signature`. */
  secret?: string;
  causes?: readonly string[];
}

export interface Answer {
  status: number;
  /** Its beginning. */
  reply: string;
}

/** How long it takes until a post is tried again that nobody took. After the last one it is given up. */
export const TRIED_AFTER = [1, 5, 30, 120, 720].map((minutes) => minutes * MINUTE_MS);

const PATIENCE = 15_000;
const MOST_KEPT = 4_096;

/** Refuses with MAYBE_SENT where it may have arrived all the same. Any answer is one, also "500". */
export async function post(service: Service, wanted: Post): Promise<Answer> {
  const url = assertAddress(service, wanted.url);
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
  /** Calls nobody, and leads nowhere under another name. */
  plain(words: string): string;
}

const MARKS: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };
const CHATS: Chat[] = [
  {
    host: /(^|\.)slack\.com$/,
    body: (text) => ({ text }),
    plain: (words) => words.replace(/[&<>]/g, (mark) => MARKS[mark] ?? mark),
  },
  {
    host: /(^|\.)discord(app)?\.com$/,
    body: (line) => ({ content: line.slice(0, 2_000) }),
    // An unseen letter stands between the sign and whom it would call.
    plain: (words) =>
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

/** Slack and Discord take nothing but a line to show, in shapes of their own. */
export function chatBody(address: string, line: string): string | undefined {
  const body = chatAt(address)?.body(line);
  return body && JSON.stringify(body);
}

/** For what strangers may have written: in chats, some of it would act. What the user writes into a workflow may. */
export const plainAt = (address: string): ((words: string) => string) =>
  chatAt(address)?.plain ?? ((words) => words);

/** What can be told without looking a name up; the rest is checked when it is posted to. */
export function assertAddress(service: Service, address: string): URL {
  const url = URL.parse(address.trim());
  if (!url || !/^https?:$/.test(url.protocol)) {
    throw refuseField("url", "has to be a whole address, such as https://example.com/hook");
  }
  const host = hostOf(url);
  if (isIP(host)) assertAllowed(service, host, portIn(url));
  return url;
}

const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, "");

const portIn = ({ port, protocol }: URL) => Number(port || (protocol === "https:" ? 443 : 80));

/** Answers what a name leads to at this moment, which is then connected to. */
const checkedLookup =
  (service: Service, port: number, byName: string[]): LookupFunction =>
  (host, options, done) => {
    lookup(host, { ...options, all: true }, (error, found) => {
      const [first] = found ?? [];
      if (error || !first) return done(error ?? new Error("No address."), []);
      try {
        for (const { address } of found) assertAllowed(service, address, port, byName);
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
  const byName = await addressesByName(service);
  // No name is looked up for these.
  const host = hostOf(url);
  if (isIP(host)) assertAllowed(service, host, portIn(url), byName);
  return new Promise((resolve, reject) => {
    const options = {
      method,
      headers,
      // A connection that was kept would lead to where the name led before.
      agent: false,
      lookup: checkedLookup(service, portIn(url), byName),
      signal: AbortSignal.timeout(PATIENCE),
    };
    const sent = request(url, options, (response) => {
      const parts: Buffer[] = [];
      let size = 0;
      const finish = () => {
        const reply = Buffer.concat(parts).subarray(0, MOST_KEPT).toString();
        resolve({ status: response.statusCode ?? 0, reply });
        sent.destroy();
      };
      response.on("data", (part: Buffer) => {
        parts.push(part);
        size += part.length;
        if (size >= MOST_KEPT) finish();
      });
      response.on("end", finish);
      // The status is known, so it has arrived.
      response.on("error", finish);
    });
    sent.on("error", reject);
    sent.end(body);
  });
}
