/** A person or a company as initials on their own colour. */
import { Phone } from "lucide-react";
import { classes } from "./classes.ts";
import { useContactPhoto } from "./contact-photo.ts";
import { avatarColorFor, nameInitials } from "./names.ts";

const SIZES = { sm: 22, md: 28, lg: 56 };

export interface AvatarProps {
  initials?: string;
  /** The whole name. It decides the colour, in place of `firstName` and `lastName`. */
  seed?: string;
  size?: number | keyof typeof SIZES;
  square?: boolean;
  /** Shows this contact's photo in place of the initials, if there is one. */
  contactId?: string;
  firstName?: string | null;
  lastName?: string | null;
  className?: string;
}

export function Avatar(props: AvatarProps) {
  const { initials, size = 32, square, firstName, lastName, className } = props;
  const photo = useContactPhoto(props.contactId);
  const text = initials ?? nameInitials(firstName ?? "", lastName);
  const name = props.seed ?? `${firstName ?? ""} ${lastName ?? ""}`;
  const fill = name.trim() && avatarColorFor(name.trim());
  const edge = typeof size === "number" ? size : SIZES[size];
  return (
    <span
      aria-hidden="true"
      style={{
        width: edge,
        height: edge,
        borderRadius: square ? (edge >= 34 ? 10 : 8) : "50%",
        fontSize: Math.round(edge * 0.4),
        background: fill
          ? `linear-gradient(135deg, ${fill}, color-mix(in srgb, ${fill} 80%, black))`
          : "linear-gradient(135deg, var(--accent), var(--accent-strong))",
      }}
      className={classes(
        "inline-flex shrink-0 select-none items-center justify-center overflow-hidden font-semibold text-white leading-none",
        className,
      )}
    >
      {photo ? <img src={photo} alt="" className="size-full object-cover" /> : text || "?"}
    </span>
  );
}

/** The avatar of a phone number that belongs to no contact. */
export const NumberAvatar = ({ size }: { size: number }) => (
  <span
    style={{ width: size, height: size }}
    className="flex shrink-0 items-center justify-center rounded-full bg-fill text-second"
  >
    <Phone size={Math.round(size * 0.45)} />
  </span>
);
