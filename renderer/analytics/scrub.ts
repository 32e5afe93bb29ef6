/** Removes private parts from all addresses in an event before it is sent. */
import { hashRouteOf, scrubRoute, templateRoutePath } from "./routes.ts";

/** The app has no address of its own, so reports use this one. */
export const DESKTOP_ORIGIN = "https://desktop.halvery.invalid";

type Properties = Record<string, unknown>;
export interface AnalyticsEvent {
  properties: Properties;
  $set?: Properties;
  $set_once?: Properties;
}

/** `address` is the current address of the page. */
export function scrubAnalyticsEvent<E extends AnalyticsEvent>(event: E, address: string): E {
  const route = scrubRoute(hashRouteOf(address).path);
  const scrub = (properties: Properties) =>
    scrubEventUrls(rewriteDesktopUrls(properties, route), DESKTOP_ORIGIN);
  const { title: _, ...properties } = scrub(event.properties);
  return {
    ...event,
    properties,
    ...(event.$set && { $set: scrub(event.$set) }),
    ...(event.$set_once && { $set_once: scrub(event.$set_once) }),
  };
}

/** Replaces addresses of the running app by those of `DESKTOP_ORIGIN`. */
function rewriteDesktopUrls<T>(map: T, route: string): T {
  return rewrite(map, (key, value) => {
    if (typeof value !== "string") return undefined;
    if (key === "$elements_chain") return value.replace(/(href=")#(?=\/)/gi, "$1");
    const isOwn = /^https?:\/\/localhost[:/]/.test(value) && isAddressKey(key);
    if (/^file:/i.test(value) || isOwn) return desktopUrlToPlaceholder(value);
    if (/pathname$/i.test(key) && isLocalFilePath(value)) return key === "$pathname" ? route : "/";
    if (key === "$host" && /^(localhost(:\d+)?)?$/.test(value)) return new URL(DESKTOP_ORIGIN).host;
    return value;
  });
}

/** Removes ids, queries and outside paths from the other addresses. */
function scrubEventUrls<T>(map: T, ownOrigin: string): T {
  return rewrite(map, (key, value) => {
    if (key === "$heatmap_data") return scrubHeatmap(value, ownOrigin);
    if (typeof value !== "string") return undefined;
    if (key === "$elements_chain") {
      return value.replace(
        /(?<![a-z_])((?:attr__)?href=")((?:[^"\\]|\\.)*)"/gi,
        (_, name, link) => `${name}${redactUrl(link.replace(/\\(.)/g, "$1"), ownOrigin)}"`,
      );
    }
    if (/pathname$/i.test(key)) return templateRoutePath(value.replace(/[?#].*$/s, ""));
    return isAddressKey(key) ? redactUrl(value, ownOrigin) : value;
  });
}

export function redactUrl(value: string, ownOrigin: string): string {
  if (value === "" || value === "$direct") return value;
  if (/^\/(?!\/)/.test(value)) {
    const url = URL.parse(value, ownOrigin);
    return url ? scrubRoute(url.pathname, url.search) : "[redacted]";
  }
  const contact = /^(mailto|tel|sms|callto):/i.exec(value)?.[1];
  if (contact) return `${contact.toLowerCase()}:[redacted]`;
  const url = URL.parse(value);
  if (!url || !/^https?:$/.test(url.protocol)) return "[redacted]";
  return url.origin + (url.origin === ownOrigin ? scrubRoute(url.pathname, url.search) : "/");
}

const isAddressKey = (key: string) => /(url|referrer|href)$/i.test(key);

function desktopUrlToPlaceholder(address: string): string {
  const { path, query } = hashRouteOf(address);
  return DESKTOP_ORIGIN + scrubRoute(path, query);
}

const isLocalFilePath = (path: string) =>
  /^\/?[A-Za-z]:[\\/]|\/index\.html$|^\/(Users|home)\//.test(path);

/** Merges the points of addresses that have become equal. */
function scrubHeatmap(map: unknown, ownOrigin: string): unknown {
  if (typeof map !== "object" || map === null) return undefined;
  const points: Record<string, unknown[]> = {};
  for (const [address, here] of Object.entries(map)) {
    const redacted = redactUrl(address, ownOrigin);
    points[redacted] = (points[redacted] ?? []).concat(here);
  }
  return points;
}

const MAX_DEPTH = 6;

/** Returns a copy in which `change` has replaced entries. Where it returns undefined, looks inside the entry. */
function rewrite<T>(value: T, change: (key: string, value: unknown) => unknown, depth = 0): T {
  if (depth > MAX_DEPTH) return value;
  const inside = (item: unknown) => rewrite(item, change, depth + 1);
  if (Array.isArray(value)) return value.map(inside) as T;
  if (Object.prototype.toString.call(value) !== "[object Object]") return value;
  return Object.fromEntries(
    Object.entries(value as object).map(([key, item]) => [key, change(key, item) ?? inside(item)]),
  ) as T;
}
