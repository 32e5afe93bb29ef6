/** Who calls the service, as far as that can be told, and by which name. */
import { hostname } from "node:os";
import type { Context } from "hono";
import { refuse } from "../refusal.ts";

/** The address that the port saw; the limits of those who aren't signed in go by it. */
export function callerOf(c: Context): string {
  return (c.env as { caller?: string } | undefined)?.caller ?? "";
}

/**
 * One text for each caller. A proxy on the service's own computer says for whom it asks; of the newer addresses
 * everybody has a whole network.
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

/** Says once when the server that speaks HTTPS in the place of this one doesn't tell for whom it asks. */
export function proxyWatch(publicUrl: string): (request: Request, caller: string) => void {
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
 * Refuses names that aren't the service's own: with one of theirs that leads here, other people's pages could read all
 * that it answers.
 */
export function assertOwnName(host: string | null, publicUrl: string): void {
  const name = URL.parse(`http://${host}`)?.hostname ?? "";
  const own = hostname().toLowerCase();
  const known = ["localhost", own, `${own}.local`, URL.parse(publicUrl)?.hostname];
  if (/^(\d+\.\d+\.\d+\.\d+|\[.+\])$/.test(name) || known.includes(name)) return;
  throw refuse(
    "FORBIDDEN",
    `This service doesn't go by the name ${name || "given"}. Whoever runs it can set HALVERY_PUBLIC_URL to it.`,
  );
}
