/**
 * Tells whether the service can be reached from the internet. Providers need this to send webhooks and to fetch
 * pictures.
 */
import { isIP } from "node:net";
import type { Reach } from "../../../domain/api/calendar.ts";
import type { Service } from "../service.ts";

/**
 * Returns the public address without a slash at the end, or null if only this computer or network reaches the
 * service.
 */
export function publicAddress({ publicUrl }: Pick<Service, "publicUrl">): string | null {
  const url = URL.parse(publicUrl);
  if (url?.protocol !== "https:" || isIP(url.hostname.replace(/[[\]]/g, ""))) return null;
  const isOwn =
    !url.hostname.includes(".") || /\.(local|localhost|internal|lan)$/.test(url.hostname);
  return isOwn ? null : publicUrl.replace(/\/+$/, "");
}

export function reachOf(service: Pick<Service, "publicUrl">): Reach {
  if (publicAddress(service)) return "everybody";
  const host = URL.parse(service.publicUrl)?.hostname ?? "";
  return /^(localhost|127\..+|\[::1\])$/.test(host) ? "this computer" : "this network";
}
