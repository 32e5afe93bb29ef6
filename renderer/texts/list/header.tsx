import { UsersRound } from "lucide-react";
import { ColumnHeading, RefreshButton } from "../../records/messages/threads/column.tsx";
import { IconButton } from "../../ui/button.tsx";

interface TextsHeaderProps {
  unread: number;
  onRefresh: () => Promise<void>;
  onBulk: () => void;
  onCompose: () => void;
}

export const TextsHeader = ({ unread, onRefresh, onBulk, onCompose }: TextsHeaderProps) => (
  <ColumnHeading
    title="Texts"
    count={unread > 0 && `· ${unread.toLocaleString()} unread`}
    onNew={onCompose}
  >
    <RefreshButton label="Check for new texts" onRefresh={onRefresh} />
    <IconButton
      icon={UsersRound}
      label="Bulk text"
      title="Text many people at once"
      onClick={onBulk}
    />
  </ColumnHeading>
);
