import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import ReactGridLayout from "react-grid-layout";
import { CardGrid, type CardGridProps } from "./card-grid.tsx";
import { EditLayer } from "./edit-layer.tsx";
import { DASHBOARD_COLUMNS, type DashboardLayout } from "./layout.ts";
import { dropCard, fromGridItem, toGridItem } from "./move-cards.ts";

const DASHBOARD_ROW_HEIGHT = 40;
const DASHBOARD_GAP = 16;
const GRID_CONFIG = {
  cols: DASHBOARD_COLUMNS,
  rowHeight: DASHBOARD_ROW_HEIGHT,
  margin: [DASHBOARD_GAP, DASHBOARD_GAP],
  containerPadding: [0, 0],
} as const;

/** Below this width, the cards are in one column. `grid.css` has the same number. */
const DASHBOARD_STACK_WIDTH = 700;
const INITIAL_WIDTH = 1280;

export interface EditGridProps extends CardGridProps {
  onChange: (layout: DashboardLayout) => void;
  onRemove: (key: string) => void;
}

export function EditGrid(props: EditGridProps) {
  const { layout, onChange, onRemove, renderWidget } = props;
  const container = useRef<HTMLDivElement>(null);
  const width = useWidth(container);

  if (width > 0 && width < DASHBOARD_STACK_WIDTH) {
    return (
      <div ref={container}>
        <p className="mb-4 text-second">
          In a wider window, cards can be moved, resized and removed.
        </p>
        <CardGrid {...props} />
      </div>
    );
  }
  return (
    <div ref={container}>
      <ReactGridLayout
        width={width || INITIAL_WIDTH}
        layout={layout.map(toGridItem)}
        gridConfig={GRID_CONFIG}
        dragConfig={{ cancel: ".hv-no-drag", enableUserSelectHack: false }}
        resizeConfig={{ handles: ["se"], enableUserSelectHack: false }}
        onDragStop={(next, _from, card) => {
          const pushed = next.map(fromGridItem);
          onChange(card ? dropCard(layout, fromGridItem(card), pushed) : pushed);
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

/** Returns 0 at first, and the width before the browser paints. */
function useWidth(container: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    const element = container.current;
    if (!element) return;
    const measure = () => setWidth(element.clientWidth);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [container]);
  return width;
}
