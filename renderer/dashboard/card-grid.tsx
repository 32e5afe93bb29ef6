/** Shows the cards of the home screen. In a narrow window, `grid.css` puts them in one column, small ones in pairs. */
import "./grid.css";
import type { ReactNode } from "react";
import { type DashboardLayout, layoutWithoutGaps } from "./layout.ts";

const MAX_SMALL_COLUMNS = 3;

export interface CardGridProps {
  layout: DashboardLayout;
  renderWidget: (key: string) => ReactNode;
}

export function CardGrid({ layout, renderWidget }: CardGridProps) {
  return (
    <div className="hv-cards-place">
      <div className="hv-cards">
        {layoutWithoutGaps(layout).map(({ key, x, y, w, h }) => (
          <div
            key={key}
            data-small={w <= MAX_SMALL_COLUMNS || undefined}
            style={{ gridArea: `${y + 1} / ${x + 1} / span ${h} / span ${w}` }}
          >
            {renderWidget(key)}
          </div>
        ))}
      </div>
    </div>
  );
}
