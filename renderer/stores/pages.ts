/**
 * The pages of the program, as whatever leads to one sees them. The table itself stands in `app/pages.ts`, above all
 * areas, and is handed down when the window opens: so ask while drawing, not while a module loads.
 */
import type { ComponentType } from "react";
import { matchPath } from "react-router";
import type { IconType, TileColour } from "../ui/icon.tsx";

export type Page = OpenPage | MovedPage;

interface Row {
  /** While the page stays under one of them, it isn't drawn anew. Links lead to the first. */
  routes: [string, ...string[]];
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

interface OpenPage extends Row {
  load: () => Promise<ComponentType>;
  /** Asks for what the page shows while the window still opens, should it begin there. */
  begin?: () => Promise<void>;
  redirect?: undefined;
}

/** A route of old that now leads elsewhere. */
interface MovedPage extends Row {
  redirect: string;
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

export const setPages = (pages: readonly Page[]): void => {
  table = pages;
};

export const allPages = (): readonly Page[] => table;

/** The title above all routes that begin like this one. */
export const titleOf = (path: string): string | undefined =>
  pagesBelow(path).find(({ title }) => title)?.title;

/** The pages whose routes begin with the same part as the path. */
export function pagesBelow(path: string): Page[] {
  const first = path.split("/")[1];
  return table.filter(({ routes }) => routes.some((route) => route.split("/")[1] === first));
}

/** For what was stored or comes from elsewhere; the program's own links lead to pages that there are. */
export function pageExists(path: string): boolean {
  const place = path.replace(/[?#].*/, "");
  return table.some(
    ({ routes, redirect }) =>
      redirect === undefined && routes.some((route) => matchPath(route, place)),
  );
}
