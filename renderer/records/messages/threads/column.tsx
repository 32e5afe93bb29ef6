/**
 * The list of conversations at the left of a message page. A narrow window shows either the list or the open
 * conversation.
 */
import { Plus, RefreshCw } from "lucide-react";
import { type ReactNode, useState } from "react";
import { IconButton, SecondaryButton } from "../../../ui/button.tsx";
import { classes } from "../../../ui/classes.ts";

interface ThreadColumnProps {
  /** Title, search and tabs. */
  head: ReactNode;
  /** True if a conversation is open, which replaces the list in a narrow window. */
  isLeft: boolean;
  children: ReactNode;
}

export const ThreadColumn = ({ head, isLeft, children }: ThreadColumnProps) => (
  <div
    className={classes(
      "flex w-93 shrink-0 flex-col border-line border-r max-md:w-full max-lg:w-70",
      isLeft && "max-md:hidden",
    )}
  >
    <div className="relative flex flex-col gap-3 pt-5 pr-4 pb-3 pl-(--content-inset) max-lg:pl-4">
      {head}
    </div>
    {children}
  </div>
);

interface ColumnHeadingProps {
  title: string;
  /** Hidden in a narrow window. */
  count: ReactNode;
  children: ReactNode;
  onNew?: () => void;
}

export const ColumnHeading = ({ title, count, children, onNew }: ColumnHeadingProps) => (
  <header className="flex h-8.5 items-center gap-1">
    <h1 className="text-title">{title}</h1>
    <span className="mr-auto whitespace-nowrap pt-1.5 pl-1 text-muted">
      <span className="max-lg:hidden">{count}</span>
    </span>
    {children}
    {onNew && (
      <SecondaryButton
        data-new-action
        icon={Plus}
        aria-label="New"
        title="New"
        onClick={onNew}
        className="ml-1 max-lg:px-2.5"
      >
        <span className="max-lg:hidden">New</span>
      </SecondaryButton>
    )}
  </header>
);

interface RefreshButtonProps {
  label: string;
  title?: string;
  /** Must report its own errors. */
  onRefresh: () => Promise<void>;
}

export function RefreshButton({ label, title = label, onRefresh }: RefreshButtonProps) {
  const [isRefreshing, setRefreshing] = useState(false);
  async function refresh() {
    setRefreshing(true);
    await onRefresh().catch(() => {});
    setRefreshing(false);
  }
  return (
    <IconButton
      icon={RefreshCw}
      label={label}
      title={title}
      disabled={isRefreshing}
      onClick={refresh}
      className={classes(isRefreshing && "[&>svg]:animate-spin")}
    />
  );
}
