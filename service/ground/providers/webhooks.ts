/**
 * Posts to addresses that users choose: of their webhooks, and of workflows.
 *
 *   const { status, reply } = await post(service, { url, body, secret, headers: { "X-HV-Event": name } });
 *
 * With the causes of what it tells, it goes on where the receiver is an account, too: two that copy records to and fro
 * stop. Whoever takes in posts reads them with `causesIn`, and writes with `{ ...tx, causes }`.
 *
 * The address is looked up and checked in the moment of connecting, and no redirect is followed: what a name leads to may
 * change in between. On a shared service nothing within its network can be reached.
 */
import { createHmac } from "node:crypto";
import { lookup } from "node:dns";
import { request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { BlockList, isIP, type LookupFunction } from "node:net";
import { networkInterfaces } from "node:os";
import { isSurelyNotSent } from "../jobs/attempt.ts";
import { portOf } from "../listen.ts";
import { faulty, Refusal, refuse } from "../refusal.ts";
import type { Service } from "../service.ts";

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

const MINUTE = 60_000;
/** How long it takes until a post is tried again that nobody took. After the last one it is given up. */
export const TRIED_AFTER = [1, 5, 30, 120, 720].map((minutes) => minutes * MINUTE);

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

/** Slack and Discord take nothing but a line to show, in shapes of their own. */
export function chatBody(address: string, line: string): string | undefined {
  const host = URL.parse(address.trim())?.hostname ?? "";
  if (/(^|\.)slack\.com$/.test(host)) return JSON.stringify({ text: line });
  if (/(^|\.)discord(app)?\.com$/.test(host)) {
    return JSON.stringify({ content: line.slice(0, 2_000) });
  }
  return undefined;
}

/** What can be told without looking a name up; the rest is checked when it is posted to. */
export function assertAddress(service: Service, address: string): URL {
  const url = URL.parse(address.trim());
  if (!url || !/^https?:$/.test(url.protocol)) {
    throw faulty("url", "has to be a whole address, such as https://example.com/hook");
  }
  const host = url.hostname.replace(/^\[|\]$/g, "");
  if (isIP(host)) assertAllowed(service, host, portIn(url));
  return url;
}

const portIn = ({ port, protocol }: URL) => Number(port || (protocol === "https:" ? 443 : 80));

function assertAllowed(service: Service, ip: string, port: number): void {
  const family = isIP(ip) === 6 ? "ipv6" : "ipv4";
  const isOwn =
    port === portOf(service.dataDir) && (LOOPBACK.check(ip, family) || ownAddresses().includes(ip));
  const isInside = !service.ownComputer && INSIDE.check(ip, family);
  if (isOwn || isInside || LINK_LOCAL.check(ip, family)) {
    throw refuse("FORBIDDEN", "This address is within the service's own network.");
  }
}

const ownAddresses = () =>
  Object.values(networkInterfaces()).flatMap((all) => all?.map(({ address }) => address) ?? []);

const LINK_LOCAL = ranges("169.254.0.0/16 fe80::/10 fd00:ec2::254/128");
const LOOPBACK = ranges("127.0.0.0/8 0.0.0.0/8 ::1/128 ::/128");
/** With those that stand for others in older or newer networks. */
const INSIDE = ranges(
  `127.0.0.0/8 0.0.0.0/8 10.0.0.0/8 100.64.0.0/10 172.16.0.0/12 192.0.0.0/24 192.168.0.0/16 198.18.0.0/15
   224.0.0.0/4 240.0.0.0/4 ::1/128 ::/128 fc00::/7 fec0::/10 ff00::/8 64:ff9b::/96 64:ff9b:1::/48 2002::/16
   2001::/32`,
);

function ranges(text: string): BlockList {
  const list = new BlockList();
  for (const range of text.split(/\s+/)) {
    const [address = "", bits] = range.split("/");
    list.addSubnet(address, Number(bits), isIP(address) === 6 ? "ipv6" : "ipv4");
  }
  return list;
}

/** Answers what a name leads to at this moment, which is then connected to. */
const checkedLookup =
  (service: Service, port: number): LookupFunction =>
  (host, options, done) => {
    lookup(host, { ...options, all: true }, (error, found) => {
      const [first] = found ?? [];
      if (error || !first) return done(error ?? new Error("No address."), []);
      try {
        for (const { address } of found) assertAllowed(service, address, port);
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

function exchange(
  service: Service,
  url: URL,
  { method, headers, body }: Exchange,
): Promise<Answer> {
  const request = url.protocol === "https:" ? requestHttps : requestHttp;
  return new Promise((resolve, reject) => {
    const options = {
      method,
      headers,
      // A connection that was kept would lead to where the name led before.
      agent: false,
      lookup: checkedLookup(service, portIn(url)),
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
