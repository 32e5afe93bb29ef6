/** The cards in their places. */
import "./grid.css";
import type { ReactNode } from "react";
import { closedUp, type DashboardLayout } from "./layout.ts";

/** Columns. */
const MOST_OF_SMALL = 3;

export interface CardGridProps {
  layout: DashboardLayout;
  renderWidget: (key: string) => ReactNode;
}

/** In a narrow place they stand below each other, the small ones in pairs, which the style sheet decides. */
export function CardGrid({ layout, renderWidget }: CardGridProps) {
  return (
    <div className="hv-cards-place">
      <div className="hv-cards">
        {closedUp(layout).map(({ key, x, y, w, h }) => (
          <div
            key={key}
            data-small={w <= MOST_OF_SMALL || undefined}
            style={{ gridArea: `${y + 1} / ${x + 1} / span ${h} / span ${w}` }}
          >
            {renderWidget(key)}
          </div>
        ))}
      </div>
    </div>
  );
}
