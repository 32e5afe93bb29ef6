import { hostname } from "node:os";
import type { Context } from "hono";
import { refuse } from "../refusal.ts";

/** Returns the client's address. Limits for people who aren't signed in count by it. */
export function callerOf(c: Context): string {
  return (c.env as { caller?: string } | undefined)?.caller ?? "";
}

/**
 * Returns one text per caller. A proxy on this computer names the client in a header. With IPv6, everybody has a
 * whole network of addresses, so only its first half counts.
 */
export function callerAddress(remote = "", forwardedFor: string | null = null): string {
  const isOwn = /^(::1|(::ffff:)?127\..+)$/.test(remote);
  const address = (isOwn && forwardedFor?.split(",").at(-1)?.trim()) || remote;
  const old = /^(?:::ffff:)?(\d+\.\d+\.\d+\.\d+)$/i.exec(address)?.[1];
  if (old || !address.includes(":")) return old ?? address;
  const [start = "", end] = address.split("::");
  const groups = start.split(":").filter(Boolean);
  const after = end?.split(":").filter(Boolean) ?? [];
  const zeros = end === undefined ? 0 : Math.max(0, 8 - groups.length - after.length);
  return [...groups, ...Array(zeros).fill("0"), ...after].slice(0, 4).join(":");
}

/** Logs a warning once if a proxy in front of the service doesn't name its clients. */
export function proxyWarning(publicUrl: string): (request: Request, caller: string) => void {
  let isWatching = publicUrl.startsWith("https:");
  return ({ headers }, caller) => {
    if (!isWatching || headers.has("x-forwarded-for") || !/^(127\.|0:0:0:0$)/.test(caller)) return;
    isWatching = false;
    console.warn(
      "[service] The server in front of it doesn't say who asks, so all callers count as one. Let it send X-Forwarded-For, as docs/company-service.md shows.",
    );
  };
}

/**
 * Refuses requests under a foreign host name. Otherwise another website could point its own name to this service and
 * read its replies.
 */
export function assertOwnHost(host: string | null, publicUrl: string): void {
  const name = URL.parse(`http://${host}`)?.hostname ?? "";
  const own = hostname().toLowerCase();
  const allowed = ["localhost", own, `${own}.local`, URL.parse(publicUrl)?.hostname];
  if (/^(\d+\.\d+\.\d+\.\d+|\[.+\])$/.test(name) || allowed.includes(name)) return;
  throw refuse(
    "FORBIDDEN",
    `This service doesn't go by the name ${name || "given"}. Whoever runs it can set HALVERY_PUBLIC_URL to it.`,
  );
}
