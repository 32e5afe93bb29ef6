/**
 * The table of all pages, for links and menus. `app/pages.ts` sets it when the window opens, so read it while
 * rendering, not while a module loads.
 */
import type { ComponentType } from "react";
import { matchPath } from "react-router";
import type { IconType, TileColour } from "../ui/icon.tsx";

export type Page = OpenPage | MovedPage;

interface BasePage {
  /** The page keeps its state while the address changes between these. Links use the first one. */
  routes: [string, ...string[]];
  /** Shown in the top bar, for all routes with the same first part. */
  title?: string;
  sidebar?: SidebarEntry;
  /** Adds the page to the search, by its title or this label. */
  jump?: { label?: string; hint?: string };
  /** Allowed second parts of the route in usage reports. Any other could be a record's id, so it is removed. */
  words?: string[];
}

interface OpenPage extends BasePage {
  load: () => Promise<ComponentType>;
  /** Loads the page's data early, if the window opens with this page. */
  preload?: () => Promise<void>;
  redirect?: undefined;
}

/** An old route that redirects to another page. */
interface MovedPage extends BasePage {
  redirect: string;
}

export interface SidebarEntry {
  /** Stored in the user's own layout. */
  key: string;
  label?: string;
  icon: IconType;
  tile: TileColour;
  /** The default position. The user can't move "fixed" entries. */
  place: "main" | "more" | "fixed";
  /** Not highlighted for paths below the route. */
  exact?: boolean;
  /** Also highlighted for these paths and all below them. */
  also?: string[];
}

let table: readonly Page[] = [];

export const setPages = (pages: readonly Page[]): void => {
  table = pages;
};

export const allPages = (): readonly Page[] => table;

/** The title of the pages with the same first part of the route. */
export const titleOf = (path: string): string | undefined =>
  pagesBelow(path).find(({ title }) => title)?.title;

/** The pages with the same first part of the route. */
export function pagesBelow(path: string): Page[] {
  const first = path.split("/")[1];
  return table.filter(({ routes }) => routes.some((route) => route.split("/")[1] === first));
}

/** For paths that were stored or come from outside, and may be out of date. */
export function pageExists(path: string): boolean {
  const place = path.replace(/[?#].*/, "");
  return table.some(
    ({ routes, redirect }) =>
      redirect === undefined && routes.some((route) => matchPath(route, place)),
  );
}
