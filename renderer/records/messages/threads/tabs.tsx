/** Tabs above a list of conversations. */
import type { ReactNode } from "react";
import { classes } from "../../../ui/classes.ts";
import { chooseByArrows } from "../../../ui/radio-keys.ts";

interface ThreadTabListProps {
  label: string;
  className?: string;
  children: ReactNode;
}

export const ThreadTabList = ({ label, className, children }: ThreadTabListProps) => (
  <div
    role="tablist"
    aria-label={label}
    onKeyDown={chooseByArrows}
    className={classes(
      "hv-more-aside -mx-1.75 items-center [--focus-gap:-2px] [scrollbar-width:none]",
      className,
    )}
  >
    {children}
  </div>
);

interface ThreadTabProps {
  isOpen: boolean;
  onOpen: () => void;
  count?: number | string;
  /** The accessible name of a tab that shows only an icon. */
  label?: string;
  hint?: string;
  children: ReactNode;
}

export const ThreadTab = (props: ThreadTabProps) => {
  const { isOpen, onOpen, count, label, hint, children } = props;
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isOpen}
      aria-label={label}
      title={hint}
      onClick={onOpen}
      className={classes(
        "flex h-6.5 shrink-0 items-center gap-1.5 rounded-full px-1.75 text-small transition-colors",
        isOpen ? "bg-accent-soft font-semibold text-accent-ink" : "text-second hover:bg-fill",
      )}
    >
      {children}
      {count !== undefined && <span className={classes(!isOpen && "text-muted")}>{count}</span>}
    </button>
  );
};
