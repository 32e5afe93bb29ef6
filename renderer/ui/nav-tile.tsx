/** The tinted icon before a row of navigation. It dozes until its row is the active one. */
import type { CSSProperties } from "react";
import type { IconType, TileColour } from "./icon.tsx";

interface NavTileProps {
  icon: IconType;
  /** Without one the icon stands by itself. */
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

/** As the `ref` of the row whose page shows: in a low window it may lie below the others. */
export const bringIntoSight = (row: HTMLElement | null): void =>
  row?.scrollIntoView({ block: "nearest" });
