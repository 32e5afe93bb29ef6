/** The page under the current route. */
import { matchRoutes, Navigate, type RouteObject, useRoutes } from "react-router";
import type { Page } from "../stores/pages.ts";
import { onDemand } from "../ui/on-demand.ts";
import { PAGES } from "./pages.ts";

const routes = PAGES.flatMap((page): RouteObject[] => {
  const shown = elementOf(page);
  return page.routes.map((path) => ({ path, ...shown }));
});

function elementOf(page: Page) {
  if (page.redirect !== undefined) return { element: <Navigate to={page.redirect} replace /> };
  const { load, preload } = page;
  const Component = onDemand(load);
  return { Component, handle: () => Promise.all([preload?.(), Component.load()]) };
}

export const Pages = () => useRoutes(routes);

/** For the first page of a window; a later one loads while the former still shows. */
export async function loadPage(address: string): Promise<void> {
  // Fails again, and is told, once it is drawn.
  await matchRoutes(routes, address)
    ?.at(-1)
    ?.route.handle?.()
    .catch(() => {});
}
