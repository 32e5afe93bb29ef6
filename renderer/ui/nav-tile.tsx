/** The icon of an entry in the navigation, pale unless active. */
import type { CSSProperties } from "react";
import type { IconType, TileColour } from "./icon.tsx";

interface NavTileProps {
  icon: IconType;
  /** Without a colour, the icon has no background. */
  tile?: TileColour;
  active: boolean;
}

export const NavTile = ({ icon: Icon, tile, active }: NavTileProps) => (
  <span
    style={tile && tileStyle(tile, active)}
    className="flex size-6 shrink-0 items-center justify-center rounded-md"
  >
    <Icon size={tile ? 14 : 16} />
  </span>
);

function tileStyle(tile: TileColour, active: boolean): CSSProperties {
  const tone = `var(--tile-${tile})`;
  return {
    color: active ? tone : `color-mix(in srgb, ${tone} 72%, var(--second))`,
    background: `color-mix(in srgb, ${tone} ${active ? 12 : 7}%, transparent)`,
  };
}

/** A `ref` for the open page's entry, which may be out of sight in a low window. */
export const bringIntoSight = (row: HTMLElement | null): void =>
  row?.scrollIntoView({ block: "nearest" });
