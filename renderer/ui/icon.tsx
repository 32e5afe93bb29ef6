/** Icons: which kind of component counts as one, and the tinted tile they stand on. */
import type { LucideIcon } from "lucide-react";
import type { CSSProperties } from "react";
import { classes } from "./classes.ts";

/** Given as the component, not as an element, so that each place draws it in its own size. */
export type IconType = LucideIcon;

export type TileColour = "grey" | "blue" | "amber" | "green" | "brick" | "purple";

interface IconTileProps {
  icon: IconType;
  colour?: TileColour | "neutral" | "danger";
  size?: 24 | 32 | 36;
  className?: string;
  /** For an icon in a tone of its own. */
  style?: CSSProperties;
}

const ICON_SIZE = { 24: 14, 32: 16, 36: 17 };

/** A small square in 10 % of its colour with the icon in the full colour. */
export function IconTile({
  icon: Icon,
  colour = "grey",
  size = 24,
  className,
  style,
}: IconTileProps) {
  const neutral = colour === "neutral";
  const tone = colour === "danger" ? "var(--danger)" : `var(--tile-${colour})`;
  const tinted: CSSProperties = {
    color: tone,
    background: `color-mix(in srgb, ${tone} var(--tile-fill), transparent)`,
  };
  return (
    <span
      // With rounded corners a small tile would become a circle.
      style={{
        width: size,
        height: size,
        borderRadius: "min(var(--r), 25%)",
        ...(!neutral && tinted),
        ...style,
      }}
      className={classes(
        "inline-flex shrink-0 items-center justify-center",
        neutral && "bg-fill text-second",
        className,
      )}
    >
      <Icon size={ICON_SIZE[size]} />
    </span>
  );
}
