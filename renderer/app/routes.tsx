/** The page under the current route. */
import { matchRoutes, Navigate, type RouteObject, useRoutes } from "react-router";
import { onDemand } from "../ui/on-demand.ts";
import { PAGES } from "./pages.ts";

const routes = PAGES.flatMap(({ routes, load, begin, redirect = "/dashboard" }): RouteObject[] => {
  const Page = load && onDemand(load);
  const page = Page
    ? { Component: Page, handle: () => Promise.all([begin?.(), Page.load()]) }
    : { element: <Navigate to={redirect} replace /> };
  return routes.map((path) => ({ path, ...page }));
});

/** Nothing where no page has the route. */
export const Pages = () => useRoutes(routes);

/** For the first page of a window; a later one loads while the former still shows. */
export async function loadPage(address: string): Promise<void> {
  // Fails again, and is told, once it is drawn.
  await matchRoutes(routes, address)
    ?.at(-1)
    ?.route.handle?.()
    .catch(() => {});
}
