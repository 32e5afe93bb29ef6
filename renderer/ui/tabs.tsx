/** Tabs on a thin line. Each tab is a link to its own route. */
import { type ReactNode, useEffect, useRef } from "react";
import { Link } from "react-router";
import { classes } from "./classes.ts";

interface LinkTab {
  to: string;
  label: ReactNode;
  count?: number;
}

interface LinkTabsProps {
  label: string;
  tabs: readonly LinkTab[];
  /** The route of the open tab. */
  active: string;
  /** For the line's padding. */
  className?: string;
}

export function LinkTabs({ label, tabs, active, className }: LinkTabsProps) {
  const row = useRef<HTMLElement>(null);
  // In a narrow window, the open tab may be scrolled out of sight.
  useEffect(() => {
    const open = row.current?.querySelector(`[href$="${active}"]`);
    open?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [active]);
  return (
    <div className={classes("flow-root shadow-[inset_0_-1px_var(--line)]", className)}>
      {/* The padding makes space for the focus ring. */}
      <nav
        ref={row}
        aria-label={label}
        className="hv-more-aside -mx-1 -mb-1 whitespace-nowrap p-1 [--gap:1.5rem] [scrollbar-width:none]"
      >
        {tabs.map(({ to, label, count }) => (
          <Link
            key={to}
            to={to}
            aria-current={to === active ? "page" : undefined}
            className={classes(
              "flex h-9 shrink-0 items-center gap-2 border-b-2 font-medium",
              to === active
                ? "border-accent text-accent-ink"
                : "border-transparent text-second hover:text-ink",
            )}
          >
            {label}
            {count !== undefined && (
              <span className="font-normal text-small">{count.toLocaleString()}</span>
            )}
          </Link>
        ))}
      </nav>
    </div>
  );
}
