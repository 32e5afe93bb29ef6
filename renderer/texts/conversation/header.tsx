import { CalendarCheck, ChevronLeft, Ellipsis, Phone, Trash2, UserRound } from "lucide-react";
import { useNavigate } from "react-router";
import type { SmsThread } from "../../../bridge/contract/texts.ts";
import { createRecord } from "../../stores/create.ts";
import { usePhoneStore } from "../../stores/phone.ts";
import { IconButton, SecondaryButton } from "../../ui/button.tsx";
import type { IconType } from "../../ui/icon.tsx";
import { Menu } from "../../ui/menu.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { ThreadAvatar } from "../thread-avatar.tsx";
import { threadName } from "../thread-name.ts";

interface ConversationHeaderProps {
  thread: SmsThread;
  onBack: () => void;
  onDelete: () => void;
}

export function ConversationHeader({ thread, onBack, onDelete }: ConversationHeaderProps) {
  const actions = useThreadActions(thread);
  const phone = formatPhone(thread.phone);
  const name = threadName(thread);
  return (
    <header className="@container flex h-18.5 shrink-0 items-center gap-3 border-line border-b">
      <IconButton
        icon={ChevronLeft}
        label="All conversations"
        onClick={onBack}
        className="-ml-2 md:hidden"
      />
      <ThreadAvatar thread={thread} />
      <div className="min-w-0 flex-1">
        <h2 className="truncate text-lead">{name}</h2>
        {phone && phone !== name && <p className="truncate text-muted text-small">{phone}</p>}
      </div>
      {actions.map(({ label, short, icon, onClick }) => (
        <SecondaryButton
          key={label}
          icon={icon}
          title={label}
          onClick={onClick}
          className="@max-[360px]:hidden @max-[640px]:w-8.5 @max-[640px]:px-0"
        >
          <span className="@max-[640px]:sr-only">{short ?? label}</span>
        </SecondaryButton>
      ))}
      <Menu
        align="end"
        trigger={<IconButton bordered size={34} icon={Ellipsis} label="More actions" />}
        items={[
          ...actions,
          {
            label: "Delete conversation",
            icon: Trash2,
            danger: true,
            apart: actions.length > 0,
            onClick: onDelete,
          },
        ]}
      />
    </header>
  );
}

interface ThreadAction {
  label: string;
  /** A shorter label for the button. */
  short?: string;
  icon: IconType;
  onClick: () => void;
}

function useThreadActions(thread: SmsThread): ThreadAction[] {
  const { contact_id: contactId, phone } = thread;
  const navigate = useNavigate();
  const openDialerWith = usePhoneStore((state) => state.openDialerWith);
  const actions: (ThreadAction | false | null | "")[] = [
    phone && {
      label: "Call",
      icon: Phone,
      onClick: () =>
        openDialerWith({
          number: phone,
          contactId,
          contactName: contactId ? threadName(thread) : null,
        }),
    },
    contactId !== null && {
      label: "Book a meeting",
      short: "Book",
      icon: CalendarCheck,
      onClick: () => createRecord("meeting", { initialContactId: contactId }),
    },
    contactId !== null && {
      label: "Open contact",
      icon: UserRound,
      onClick: () => navigate(`/contacts/${contactId}`),
    },
  ];
  return actions.filter((action) => action !== null && typeof action === "object");
}
