import {
  Archive,
  ChevronLeft,
  Ellipsis,
  Forward,
  Inbox,
  Mail,
  Reply,
  ReplyAll,
  Trash2,
  UserRound,
} from "lucide-react";
import { IconButton, PrimaryButton, SecondaryButton } from "../../../ui/button.tsx";
import { Menu } from "../../../ui/menu.tsx";
import type { ReplyMode } from "../compose-options.ts";

export interface ConversationActions {
  onReply: (mode: ReplyMode) => void;
  onMarkUnread: () => void;
  /** Moves the conversation into the archive, or out of it. */
  onArchive: () => void;
  onDelete: () => void;
  /** For an email that is scheduled or has failed. */
  onSendNow: () => void;
  onCancelSend: () => void;
  /** Missing if the other person isn't a contact. */
  onOpenContact?: () => void;
}

interface ConversationHeaderProps extends ConversationActions {
  subject: string | null;
  line: string;
  state: "sent" | "pending" | "failed";
  isArchived: boolean;
  /** Returns to the list. Only used if there is no room for both. */
  onBack: () => void;
}

const NARROW = "@max-[700px]:w-8.5 @max-[700px]:px-0";
const NARROW_LABEL = "@max-[700px]:sr-only";

export function ConversationHeader(props: ConversationHeaderProps) {
  const { subject, line, state, isArchived, onBack, onReply, onSendNow, onCancelSend } = props;
  const title = subject || "(no subject)";
  return (
    <header className="@container flex h-18.5 shrink-0 items-center gap-2 border-line border-b">
      <IconButton
        icon={ChevronLeft}
        label="All conversations"
        onClick={onBack}
        className="-ml-2 md:hidden"
      />
      <div className="mr-2 min-w-0 flex-1">
        <h2 title={title} className="truncate text-heading">
          {title}
        </h2>
        <p title={line} className="truncate text-second text-small">
          {line}
        </p>
      </div>
      {state === "sent" ? (
        <>
          <PrimaryButton type="button" icon={Reply} onClick={() => onReply("reply")}>
            Reply
          </PrimaryButton>
          <SecondaryButton
            icon={ReplyAll}
            title="Reply all"
            onClick={() => onReply("replyAll")}
            className={NARROW}
          >
            <span className={NARROW_LABEL}>Reply all</span>
          </SecondaryButton>
          <SecondaryButton
            icon={Forward}
            title="Forward"
            onClick={() => onReply("forward")}
            className={NARROW}
          >
            <span className={NARROW_LABEL}>Forward</span>
          </SecondaryButton>
          <span className="mx-1 h-4 border-edge border-l @max-[700px]:hidden" />
          <MoreActions {...props} isArchived={isArchived} />
        </>
      ) : (
        <>
          <SecondaryButton onClick={onSendNow}>Send now</SecondaryButton>
          <SecondaryButton onClick={onCancelSend}>
            {state === "failed" ? "Remove" : "Cancel send"}
          </SecondaryButton>
        </>
      )}
    </header>
  );
}

function MoreActions(props: ConversationActions & { isArchived: boolean }) {
  const { isArchived, onOpenContact, onArchive, onMarkUnread, onDelete } = props;
  const archive = {
    label: isArchived ? "Move to inbox" : "Archive",
    icon: isArchived ? Inbox : Archive,
    onClick: onArchive,
  };
  const contact = onOpenContact && {
    label: "Open contact",
    icon: UserRound,
    onClick: onOpenContact,
  };
  return (
    <>
      {contact && <IconButton bordered size={34} {...contact} className="@max-[560px]:hidden" />}
      <IconButton bordered size={34} {...archive} className="@max-[560px]:hidden" />
      <Menu
        align="end"
        trigger={<IconButton bordered size={34} icon={Ellipsis} label="More actions" />}
        items={[
          { label: "Mark unread", icon: Mail, onClick: onMarkUnread },
          ...(contact ? [contact] : []),
          archive,
          {
            label: "Delete conversation",
            icon: Trash2,
            danger: true,
            apart: true,
            onClick: onDelete,
          },
        ]}
      />
    </>
  );
}
