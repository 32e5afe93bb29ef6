import { Avatar, type AvatarProps } from "../ui/avatar.tsx";

interface CompanyAvatarProps extends Pick<AvatarProps, "size"> {
  name: string | null;
}

export const CompanyAvatar = ({ name, size = "sm" }: CompanyAvatarProps) => (
  <Avatar
    square
    size={size}
    initials={name?.trim().slice(0, 1).toUpperCase() || "?"}
    seed={name ?? ""}
  />
);
