/**
 * The pages of the program, as whatever leads to one sees them. The table itself stands in `app/pages.ts`, above all
 * areas, and is handed down when the window opens: so ask while drawing, not while a module loads.
 */
import type { ComponentType } from "react";
import type { IconType, TileColour } from "../ui/icon.tsx";

export interface Page {
  /** While the page stays under one of them, it isn't drawn anew. Links lead to the first. */
  routes: [string, ...string[]];
  /** Absent while the page isn't built. Then nothing leads to it, and whoever comes all the same lands at home. */
  load?: () => Promise<ComponentType>;
  /** Asks for what the page shows while the window still opens, should it begin there. */
  begin?: () => Promise<void>;
  /** For a route of old that now leads elsewhere. */
  redirect?: string;
  /** In the top bar, for all routes that begin alike. */
  title?: string;
  sidebar?: SidebarEntry;
  /** Its command in the search, under its title unless another label is given. */
  jump?: { label?: string; hint?: string };
  /**
   * What may follow the first part of the route in usage reports. Anything else there is a record, and stays on this
   * computer.
   */
  words?: string[];
}

export interface SidebarEntry {
  /** By which the account remembers the user's own order. */
  key: string;
  /** Instead of the title. */
  label?: string;
  icon: IconType;
  tile: TileColour;
  /** Where it stands until the user moves it; what is fixed never moves. */
  place: "main" | "more" | "fixed";
  /** Paths below the route don't belong to it. */
  exact?: boolean;
  /** Further paths that belong to it, with all below them. */
  also?: string[];
}

let table: readonly Page[] = [];
let built: string[][] = [];
/** The sidebar and every link ask, at each draw. */
let answered = new Map<string, boolean>();

export function setPages(pages: readonly Page[]): void {
  table = pages;
  answered = new Map();
  built = pages.flatMap(({ routes, load }) =>
    load ? routes.map((route) => route.split("/")) : [],
  );
}

export const allPages = (): readonly Page[] => table;

/** The title above all routes that begin like this one. */
export const titleOf = (path: string): string | undefined =>
  pagesBelow(path).find(({ title }) => title)?.title;

/** The pages whose routes begin with the same part as the path. */
export function pagesBelow(path: string): Page[] {
  const first = path.split("/")[1];
  return table.filter(({ routes }) => routes.some((route) => route.split("/")[1] === first));
}

/** Whether a link, button or menu entry may lead there. */
export function pageExists(path: string): boolean {
  const exists = answered.get(path) ?? built.some((route) => leadsTo(route, path));
  answered.set(path, exists);
  return exists;
}

/** The router's own answer takes long for the dozens of links that a window begins with. */
function leadsTo(route: string[], path: string): boolean {
  const parts = path.replace(/[?#].*/, "").split("/");
  const fits = route.every((part, i) => part === "*" || part === parts[i] || part.startsWith(":"));
  return fits && (parts.length === route.length || route.at(-1) === "*");
}
