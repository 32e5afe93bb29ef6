/** The heading line over the list of conversations. */
import { Plus, RefreshCw, UsersRound } from "lucide-react";
import { useState } from "react";
import { IconButton, SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";

interface TextsHeaderProps {
  unread: number;
  onRefresh: () => Promise<void>;
  onBulk: () => void;
  onCompose: () => void;
}

export function TextsHeader({ unread, onRefresh, onBulk, onCompose }: TextsHeaderProps) {
  const [isRefreshing, setRefreshing] = useState(false);
  async function refresh() {
    setRefreshing(true);
    await onRefresh().catch(() => {});
    setRefreshing(false);
  }
  return (
    <header className="flex h-8.5 items-center gap-1">
      <h1 className="text-title">Texts</h1>
      <span className="mr-auto pt-1.5 pl-1 text-muted max-lg:hidden">
        {unread > 0 && `· ${unread.toLocaleString()} unread`}
      </span>
      <span className="mr-auto lg:hidden" />
      <IconButton
        icon={RefreshCw}
        label="Check for new texts"
        disabled={isRefreshing}
        onClick={refresh}
        className={classes(isRefreshing && "[&>svg]:animate-spin")}
      />
      <IconButton
        icon={UsersRound}
        label="Bulk text"
        title="Text many people at once"
        onClick={onBulk}
        className="mr-1"
      />
      <SecondaryButton icon={Plus} aria-label="New" onClick={onCompose} className="max-lg:px-2.5">
        <span className="max-lg:hidden">New</span>
      </SecondaryButton>
    </header>
  );
}
