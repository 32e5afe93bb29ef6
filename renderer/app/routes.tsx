/**
 * Every page under its route. A page that isn't built yet has no line, and `pageExists` keeps links, buttons and
 * menu entries that lead there out of sight.
 */
import { type ComponentType, lazy } from "react";
import { matchRoutes, Navigate, useRoutes } from "react-router";

const PAGES: Record<string, ComponentType> = {
  "/dashboard": page(async () => (await import("../dashboard/home.tsx")).HomeDashboard),
};

const REDIRECTS = {
  "/": "/dashboard",
  "/voicemail": "/phone",
  "/sequences/:id?": "/workflows",
  "/cadences/:id?": "/workflows",
  // Notices on the desktop and the tray lead there; until these pages exist, home tells what is due.
  "/tasks": "/dashboard",
  "/sms": "/dashboard",
  "/inbox": "/dashboard",
};

// One page under several routes stays as it is when the route changes between them.
const pages = Object.entries(PAGES).map(([path, Component]) => ({ path, Component }));

export const pageExists = (path: string): boolean => matchRoutes(pages, path) !== null;

const redirects = Object.entries(REDIRECTS)
  .filter(([path, target]) => pageExists(target) && !pageExists(path))
  .map(([path, target]) => ({ path, element: <Navigate to={target} replace /> }));

const routes = [...pages, ...redirects];

/** The page of the current route, or nothing. */
export const Pages = () => useRoutes(routes);

function page(load: () => Promise<ComponentType>): ComponentType {
  return lazy(async () => ({ default: await load() }));
}
