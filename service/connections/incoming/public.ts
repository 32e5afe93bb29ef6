/** Receives posts at `/hooks/<token>`, within limits. */

import { timingSafeEqual } from "node:crypto";
import { BlockList, isIP } from "node:net";
import type { Context, Hono } from "hono";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { messageCard, showGuestPage } from "../../core/guests/frame.ts";
import { openPrivateToken } from "../../core/guests/private-links.ts";
import { callerOf } from "../../core/http/caller.ts";
import { causesIn, signatureOf } from "../../core/providers/webhooks.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { waitUntilFree } from "../../core/store/wait-until-free.ts";
import { parsePosted, readPosted, textIn } from "./body.ts";
import { findLink, type Link } from "./links.ts";
import { logStranger } from "./log.ts";
import { logFailure, receive } from "./receive.ts";

const LIMITS = [
  { windowMs: MINUTE_MS, maxPosts: 120 },
  { windowMs: 60 * MINUTE_MS, maxPosts: 2_000 },
];

export function serveLinks(app: Hono, service: Service): void {
  const countPost = limiter(service);

  app.get("/hooks/:token", () =>
    showGuestPage({
      title: "A link for programs",
      body: messageCard(
        "This link is for programs",
        "Paste it where your form, your shop or your booking tool asks for a webhook address. What it sends here then comes into Halvery. There is nothing to see in a browser.",
      ),
    }),
  );

  app.post("/hooks/:token", async (c) => {
    const first = linkWith(service, c);
    if (!first.link.is_active) {
      countPost(`not for ${first.link.id}`);
      return c.json({ message: "This webhook is paused." }, 503);
    }
    const bytes = await readPosted(c);
    await waitUntilFree(first.account);
    // The link may have been renewed or deleted while the post came in.
    const { account, link } = linkWith(service, c);
    const full = service.sizes.whyFull(account);
    if (full) throw full;
    const from = callerOf(c);
    const reply = (
      { status, error }: ReturnType<typeof receive>,
      code: 200 | 401 | 403 | 422 | 500,
    ) => c.json({ status, ...(error && { message: error }) }, code);

    const isFromThere = isAllowed(link, from);
    const isKnown =
      isFromThere && isSigned(service, account, link, bytes, c.req.header("x-halvery-signature"));
    // Refused posts are counted by themselves. Otherwise somebody without the secret could use up the limit.
    countPost(isKnown ? link.id : `not for ${link.id}`);
    if (!isKnown) {
      const why = isFromThere
        ? "The signature in X-Halvery-Signature is missing or wrong."
        : `${from} may not post to this webhook.`;
      return reply(logStranger(account, link, { bytes, from }, why), isFromThere ? 401 : 403);
    }
    const type = c.req.header("content-type");
    let body: unknown;
    try {
      body = await parsePosted(bytes, type);
    } catch (error) {
      const sent = textIn(bytes, type ?? "");
      return reply(logFailure(account, link, { bytes, from }, error, sent), 422);
    }
    const causes = causesIn(c.req.raw.headers);
    const entry = receive(account, link, { bytes, body, from, causes });
    return reply(entry, entry.status === "failed" ? 500 : entry.status === "rejected" ? 422 : 200);
  });
}

function linkWith(service: Service, c: Context): { account: Account; link: Link } {
  const token = openPrivateToken(service, "inbound webhook", c.req.param("token") ?? "");
  const link = token && findLink(token.account, token.id);
  if (link) return { account: token.account, link };
  throw refuse("NOT_FOUND", "There is no such webhook. Its link may have been renewed.");
}

function isSigned(
  { secrets }: Service,
  { id }: Account,
  { signing_secret }: Link,
  bytes: Buffer,
  given = "",
): boolean {
  if (!signing_secret) return true;
  const expected = Buffer.from(signatureOf(bytes, secrets.open(signing_secret, id)));
  const received = Buffer.from(given.trim().toLowerCase());
  return received.length === expected.length && timingSafeEqual(received, expected);
}

/** The bits of an IPv6 address that are compared. The others aren't known (`callerAddress`). */
const NETWORK = 64;

function isAllowed({ allowed_ips }: Link, from: string): boolean {
  const ranges: string[] = JSON.parse(allowed_ips);
  if (ranges.length === 0) return true;
  const list = new BlockList();
  for (const range of ranges) {
    const [address = "", bits] = range.split("/");
    if (isIP(address) === 6) {
      list.addSubnet(address, Math.min(Number(bits ?? NETWORK), NETWORK), "ipv6");
    } else list.addSubnet(address, Number(bits ?? 32), "ipv4");
  }
  const isOld = isIP(from) === 4;
  return list.check(isOld ? from : `${from}::`, isOld ? "ipv4" : "ipv6");
}

/** Counts in memory, so that a flood of posts causes no writes. */
function limiter({ now }: Service) {
  const counts = new Map<string, { since: number; count: number }>();
  return (id: string): void => {
    const time = now().getTime();
    const windows = LIMITS.map(({ windowMs, maxPosts }) => {
      const key = `${windowMs} ${id}`;
      const open = counts.get(key);
      const isOver = !open || time < open.since || time >= open.since + windowMs;
      const window = isOver ? { since: time, count: 0 } : open;
      counts.set(key, window);
      return { window, maxPosts };
    });
    if (windows.some(({ window, maxPosts }) => window.count >= maxPosts)) {
      throw refuse("RATE_LIMITED", "Too many posts. Send this again in a few minutes.");
    }
    for (const { window } of windows) window.count++;
  };
}
