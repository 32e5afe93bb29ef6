/** Tabs on a hairline. Each has a route of its own. */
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
  /** The route of the open one. */
  active: string;
  /** Of the hairline, which runs from edge to edge: its inset. */
  className?: string;
}

export function LinkTabs({ label, tabs, active, className }: LinkTabsProps) {
  const row = useRef<HTMLElement>(null);
  // In a narrow window they scroll.
  useEffect(() => {
    const open = row.current?.querySelector(`[href$="${active}"]`);
    open?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [active]);
  return (
    <div className={classes("flow-root shadow-[inset_0_-1px_var(--line)]", className)}>
      {/* Room for the ring of the focus, which would be cut off. */}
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
