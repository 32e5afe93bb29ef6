/** The page under the current route. */
import { lazy } from "react";
import { matchRoutes, Navigate, type RouteObject, useRoutes } from "react-router";
import { PAGES } from "./pages.ts";

const routes = PAGES.flatMap(({ routes, load, redirect = "/dashboard" }): RouteObject[] => {
  const page = load
    ? { Component: lazy(async () => ({ default: await load() })), handle: load }
    : { element: <Navigate to={redirect} replace /> };
  return routes.map((path) => ({ path, ...page }));
});

/** Nothing where no page has the route. */
export const Pages = () => useRoutes(routes);

/**
 * For the first page of a window. React would show nothing in its place for a third of a second, however soon it is there;
 * later ones load while the former one still shows.
 */
export async function loadPage(address: string): Promise<void> {
  const page = matchRoutes(routes, address)?.at(-1)?.route;
  // Fails again, and is told, once it is drawn.
  if (page?.handle) page.Component = await page.handle().catch(() => page.Component);
}
