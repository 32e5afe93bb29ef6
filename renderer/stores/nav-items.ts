/** The entries of the sidebar. */
import { allPages, type SidebarEntry } from "./pages.ts";

export interface NavItem extends SidebarEntry {
  to: string;
  label: string;
}

export const navItems = (): NavItem[] =>
  allPages().flatMap(({ routes: [route], title = "", sidebar }) =>
    sidebar ? [{ label: title, ...sidebar, to: route.replace("/*", "") }] : [],
  );

export function isNavItemActive({ to, exact, also = [] }: NavItem, path: string): boolean {
  const below = (route: string) => path === route || path.startsWith(`${route}/`);
  return (exact ? path === to : below(to)) || also.some(below);
}
