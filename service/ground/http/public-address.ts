/** Whether strangers reach the service: outside parties that hand something in, and pictures that they fetch, need it. */
import { isIP } from "node:net";
import type { Reach } from "../../../domain/api/calendar.ts";
import type { Service } from "../service.ts";

/** The address for them, without a slash at the end; null where the service answers only its own computer or network. */
export function publicAddress({ publicUrl }: Pick<Service, "publicUrl">): string | null {
  const url = URL.parse(publicUrl);
  if (url?.protocol !== "https:" || isIP(url.hostname.replace(/[[\]]/g, ""))) return null;
  const isOwn =
    !url.hostname.includes(".") || /\.(local|localhost|internal|lan)$/.test(url.hostname);
  return isOwn ? null : publicUrl.replace(/\/+$/, "");
}

/** Who can open the pages of the service. */
export function reachOf(service: Pick<Service, "publicUrl">): Reach {
  if (publicAddress(service)) return "everybody";
  const host = URL.parse(service.publicUrl)?.hostname ?? "";
  return /^(localhost|127\..+|\[::1\])$/.test(host) ? "this computer" : "this network";
}
