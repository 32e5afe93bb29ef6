import type { ComponentProps } from "react";
import { StatTile } from "../../records/stat-tile.tsx";
import { FigureLoading } from "../widget-card.tsx";
import type { Home } from "./home.ts";

type TileProps = ComponentProps<typeof StatTile> & { home: Home; to: string };

export function Tile({ home, value, sub, ...tile }: TileProps) {
  return (
    <StatTile
      {...tile}
      value={home.loading ? <FigureLoading /> : value}
      sub={home.loading ? "\u00a0" : sub}
    />
  );
}
