/** The picture of whom one texts with: a contact, or a number that nobody knows yet. */
import { Phone } from "lucide-react";
import type { SmsThread } from "../../bridge/contract/texts.ts";
import { Avatar } from "../ui/avatar.tsx";

export const OtherSide = ({ thread }: { thread: SmsThread }) =>
  thread.contact_id ? (
    <Avatar
      size={36}
      contactId={thread.contact_id}
      firstName={thread.first_name ?? "?"}
      lastName={thread.last_name}
      color={thread.avatar_color}
    />
  ) : (
    <span className="flex size-9 shrink-0 items-center justify-center rounded-full bg-fill text-second">
      <Phone size={16} />
    </span>
  );
