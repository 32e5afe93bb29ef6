/** Icons, and the tinted tile behind them. */
import type { LucideIcon } from "lucide-react";
import type { CSSProperties } from "react";
import { classes } from "./classes.ts";

/** A component, not an element, so that each place can set the size. */
export type IconType = LucideIcon;

export type TileColour = "grey" | "blue" | "amber" | "green" | "brick" | "purple";

interface IconTileProps {
  icon: IconType;
  colour?: TileColour | "neutral" | "danger";
  size?: 24 | 32 | 36;
  className?: string;
  /** For a colour of its own. */
  style?: CSSProperties;
}

const ICON_SIZE = { 24: 14, 32: 16, 36: 17 };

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
      // At most 25%, or a small tile would become a circle.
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
