/** Removes record ids, tokens and typed text from routes before they are reported. */
import { pagesBelow } from "../stores/pages.ts";

const ID = ":id";
const QUERY_KEYS = ["tab", "v", "kind", "new"];

export const scrubRoute = (path: string, query = ""): string =>
  templateRoutePath(path) + filterRouteQuery(query);

/** Turns "/contacts/4c1e9b" into "/contacts/:id". */
export function templateRoutePath(path: string): string {
  const segments = (path || "/").split("/").slice(1);
  const [first = "", second, third] = segments;
  if (first === "book") {
    if (second === "manage") return "/book/manage/:token";
    return second ? "/book/:user/:meeting" : "/book";
  }
  if (first === "f" && second) return "/f/:token";
  const words = segments.map((segment) => (segment && !isWord(segment) ? ID : segment));
  const known = pagesBelow(path).find((page) => page.words)?.words;
  if (second && known?.includes(second) === false) words[1] = ID;
  if (first === "campaigns" && second === "forms" && third) words[2] = ID;
  return `/${words.join("/")}`;
}

const isWord = (segment: string) => /^[a-z][a-z-]{0,39}$/.test(segment);

export function filterRouteQuery(query: string): string {
  const kept = query
    .replace(/^\?/, "")
    .split("&")
    .filter((pair) => {
      const [key = "", ...value] = pair.split("=");
      return QUERY_KEYS.includes(key) && /^[\w-]{0,32}$/.test(value.join("="));
    });
  return kept.length > 0 ? `?${kept.join("&")}` : "";
}

/** The route in an address of the app, which comes after the "#". */
export function hashRouteOf(address: string): { path: string; query: string } {
  const hash = address.includes("#") ? address.slice(address.indexOf("#") + 1) : "";
  if (!hash.startsWith("/")) return { path: "/", query: "" };
  const [path = "/"] = hash.split("?");
  return { path, query: hash.slice(path.length) };
}
