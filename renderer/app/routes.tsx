import { matchRoutes, Navigate, type RouteObject, useRoutes } from "react-router";
import type { Page } from "../stores/pages.ts";
import { onDemand } from "../ui/on-demand.ts";
import { PAGES } from "./pages.ts";

const routes = PAGES.flatMap((page): RouteObject[] => {
  const route = toRoute(page);
  return page.routes.map((path) => ({ path, ...route }));
});

function toRoute(page: Page) {
  if (page.redirect !== undefined) return { element: <Navigate to={page.redirect} replace /> };
  const { load, preload } = page;
  const Component = onDemand(load);
  return { Component, handle: () => Promise.all([preload?.(), Component.load()]) };
}

export const Pages = () => useRoutes(routes);

/** Loads the first page before it is drawn. Later pages load while the previous one is still shown. */
export async function loadPage(address: string): Promise<void> {
  // Ignore errors here. Drawing the page fails again, and then shows the error.
  await matchRoutes(routes, address)
    ?.at(-1)
    ?.route.handle?.()
    .catch(() => {});
}
