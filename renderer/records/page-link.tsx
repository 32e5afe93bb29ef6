/** Links to pages that may not be built yet. */
import type { ComponentProps } from "react";
import { Link } from "react-router";
import { pageExists } from "../stores/pages.ts";

/** Leads to its page, once that is built. */
export function PageLink({ to, ...link }: ComponentProps<typeof Link> & { to: string }) {
  if (pageExists(to)) return <Link to={to} {...link} />;
  return <span className={link.className}>{link.children}</span>;
}
