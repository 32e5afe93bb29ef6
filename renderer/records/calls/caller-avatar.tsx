import { Avatar, NumberAvatar } from "../../ui/avatar.tsx";

interface CallerAvatarProps {
  /** Empty if the number belongs to no contact. */
  name: string | null;
  contactId: string | null;
  size: number;
}

export const CallerAvatar = ({ name, contactId, size }: CallerAvatarProps) =>
  name ? (
    <Avatar size={size} contactId={contactId ?? undefined} firstName={name} />
  ) : (
    <NumberAvatar size={size} />
  );
