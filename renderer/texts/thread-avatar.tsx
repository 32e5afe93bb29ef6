import type { SmsThread } from "../../bridge/contract/texts.ts";
import { Avatar, NumberAvatar } from "../ui/avatar.tsx";

export const ThreadAvatar = ({ thread }: { thread: SmsThread }) =>
  thread.contact_id ? (
    <Avatar
      size={36}
      contactId={thread.contact_id}
      firstName={thread.first_name ?? "?"}
      lastName={thread.last_name}
    />
  ) : (
    <NumberAvatar size={36} />
  );
