/** The page under the current route. */
import { lazy } from "react";
import { Navigate, useRoutes } from "react-router";
import { PAGES } from "./pages.ts";

const routes = PAGES.flatMap(({ routes, load, redirect = "/dashboard" }) => {
  const page = load
    ? { Component: lazy(async () => ({ default: await load() })) }
    : { element: <Navigate to={redirect} replace /> };
  return routes.map((path) => ({ path, ...page }));
});

/** Nothing where no page has the route. */
export const Pages = () => useRoutes(routes);
