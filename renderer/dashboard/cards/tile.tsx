/** A tile with one figure: what all of them do while it loads, and where no page is behind them yet. */
import type { ComponentProps } from "react";
import { StatTile } from "../../records/stat-tile.tsx";
import { pageExists } from "../../stores/pages.ts";
import { FigureLoading } from "../widget-card.tsx";
import type { Home } from "./home.ts";

type TileProps = ComponentProps<typeof StatTile> & { home: Home; to: string };

export function Tile({ home, value, sub, to, ...tile }: TileProps) {
  return (
    <StatTile
      {...tile}
      value={home.loading ? <FigureLoading /> : value}
      sub={home.loading ? "\u00a0" : sub}
      to={pageExists(to) ? to : undefined}
    />
  );
}
