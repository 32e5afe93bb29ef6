/** The page under the current route. */
import { lazy } from "react";
import { Navigate, useRoutes } from "react-router";
import type { Page } from "../stores/pages.ts";
import { PAGES } from "./pages.ts";

const routes = PAGES.flatMap(({ routes, load, redirect = "/dashboard" }) => {
  const element = load ? drawn(load) : <Navigate to={redirect} replace />;
  return routes.map((path) => ({ path, element }));
});

/** Nothing where no page has the route. */
export const Pages = () => useRoutes(routes);

function drawn(load: NonNullable<Page["load"]>) {
  const Component = lazy(async () => ({ default: await load() }));
  return <Component />;
}
