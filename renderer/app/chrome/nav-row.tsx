/** A narrow window shows only the icons of the links. */
import type { ComponentProps, ReactNode } from "react";
import { Link } from "react-router";
import type { NavItem } from "../../stores/nav-items.ts";
import { classes } from "../../ui/classes.ts";
import { bringIntoSight, NavTile } from "../../ui/nav-tile.tsx";

export const NAV_ROW_CLASS =
  "relative flex min-h-9.5 w-full scroll-my-7 shrink-0 items-center gap-2.5 rounded-md px-2 text-left font-medium text-second transition-colors hover:bg-pressed/70 active:bg-pressed";

interface NavLinkProps extends Pick<NavItem, "to" | "label" | "icon"> {
  tile?: NavItem["tile"];
  active: boolean;
  /** A dot or a count, shown at the right. */
  trailing?: ReactNode;
}

export function NavLink({ to, label, icon, tile, active, trailing }: NavLinkProps) {
  return (
    <Link
      ref={active ? bringIntoSight : undefined}
      to={to}
      title={label}
      aria-current={active ? "page" : undefined}
      className={classes(
        NAV_ROW_CLASS,
        active &&
          "bg-accent-soft! font-semibold text-ink! before:absolute before:-left-2 before:h-5 before:w-[3px] before:rounded-r-sm before:bg-accent",
      )}
    >
      <NavTile icon={icon} tile={tile} active={active} />
      <NavLabel>{label}</NavLabel>
      {trailing && (
        <span className="flex items-center max-md:absolute max-md:top-0.5 max-md:right-0.5">
          {trailing}
        </span>
      )}
    </Link>
  );
}

export function NavLabel({ className, ...span }: ComponentProps<"span">) {
  return <span {...span} className={classes("flex-1 truncate max-md:sr-only", className)} />;
}
