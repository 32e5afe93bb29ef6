/** The cards while they are arranged: they can be moved, resized and removed, also by keys. */
import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import ReactGridLayout from "react-grid-layout";
import { fromGridItem, toGridItem, withDroppedCard } from "./arranging.ts";
import { CardGrid, type CardGridProps } from "./card-grid.tsx";
import { EditLayer } from "./edit-layer.tsx";
import { DASHBOARD_COLUMNS, type DashboardLayout } from "./layout.ts";

const DASHBOARD_ROW_HEIGHT = 40;
const DASHBOARD_GAP = 16;
const CELLS = {
  cols: DASHBOARD_COLUMNS,
  rowHeight: DASHBOARD_ROW_HEIGHT,
  margin: [DASHBOARD_GAP, DASHBOARD_GAP],
  containerPadding: [0, 0],
} as const;

/** In a narrower place the cards stand in one column, as the style sheet has it too. */
const DASHBOARD_STACK_WIDTH = 700;
const WIDTH_UNTIL_MEASURED = 1280;

export interface ArrangingGridProps extends CardGridProps {
  onChange: (layout: DashboardLayout) => void;
  onRemove: (key: string) => void;
}

export function ArrangingGrid(props: ArrangingGridProps) {
  const { layout, onChange, onRemove, renderWidget } = props;
  const place = useRef<HTMLDivElement>(null);
  const width = useWidth(place);

  if (width > 0 && width < DASHBOARD_STACK_WIDTH) {
    return (
      <div ref={place}>
        <p className="mb-4 text-second">
          In a wider window, cards can be moved, resized and removed.
        </p>
        <CardGrid {...props} />
      </div>
    );
  }
  return (
    <div ref={place}>
      <ReactGridLayout
        width={width || WIDTH_UNTIL_MEASURED}
        layout={layout.map(toGridItem)}
        gridConfig={CELLS}
        dragConfig={{ cancel: ".hv-no-drag", enableUserSelectHack: false }}
        resizeConfig={{ handles: ["se"], enableUserSelectHack: false }}
        onDragStop={(next, _from, card) => {
          const pushed = next.map(fromGridItem);
          onChange(card ? withDroppedCard(layout, fromGridItem(card), pushed) : pushed);
        }}
        onResizeStop={(next) => onChange(next.map(fromGridItem))}
        className="hv-editing"
      >
        {layout.map(({ key }) => (
          <div key={key}>
            <div inert className="h-full [container:cell/size]">
              {renderWidget(key)}
            </div>
            <EditLayer widgetKey={key} layout={layout} onChange={onChange} onRemove={onRemove} />
          </div>
        ))}
      </ReactGridLayout>
    </div>
  );
}

/** 0 until measured, which is before anything is painted. */
function useWidth(place: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    const element = place.current;
    if (!element) return;
    const measure = () => setWidth(element.clientWidth);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [place]);
  return width;
}
