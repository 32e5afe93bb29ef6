/**
 * The deals of a stage. Only the cards in sight are drawn, and the one that the keyboard is on with those beside it, so
 * that the focus stays and the arrow keys find the next.
 */
import { useDraggable } from "@dnd-kit/core";
import { defaultRangeExtractor, useVirtualizer } from "@tanstack/react-virtual";
import {
  type KeyboardEvent,
  type MouseEvent,
  memo,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from "react";
import type { Deal } from "../../../domain/api/deals.ts";
import { classes } from "../../ui/classes.ts";
import { focusNextCard } from "./arrow-keys.ts";
import { DealCard } from "./card.tsx";

export interface StageCardsProps {
  deals: readonly Deal[];
  openId?: string;
  onOpen: (deal: Deal) => void;
  onMenu: (event: MouseEvent, deal: Deal) => void;
  /** The deal that was dropped here. It stands last, so it is brought into sight once it is there. */
  landing?: string;
  onLanded: () => void;
  /** Below the last card. */
  children: ReactNode;
}

/** With a contact and a title of one line. */
const USUAL_HEIGHT = 100;

export function StageCards(props: StageCardsProps) {
  const { deals, openId, onOpen, onMenu, landing, onLanded, children } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const [focused, setFocused] = useState<string>();
  const kept = Math.max(
    0,
    deals.findIndex(({ id }) => id === (landing ?? focused)),
  );
  const virtual = useVirtualizer({
    count: deals.length,
    getScrollElement: () => scroller.current,
    getItemKey: (index) => deals[index]?.id ?? index,
    estimateSize: () => USUAL_HEIGHT,
    gap: 8,
    paddingStart: 4,
    overscan: 3,
    rangeExtractor(range) {
      const beside = [kept - 1, kept, kept + 1].filter((index) => index in deals);
      return [...new Set([...defaultRangeExtractor(range), ...beside])].sort((a, b) => a - b);
    },
  });

  useEffect(() => {
    const place = landing ? deals.findIndex(({ id }) => id === landing) : -1;
    if (place < 0) return;
    virtual.scrollToIndex(place);
    setFocused(landing);
    onLanded();
  }, [landing, deals, virtual, onLanded]);

  return (
    <div
      ref={scroller}
      className="min-h-0 flex-1 scroll-py-1 overflow-y-auto px-3 pb-4 [scrollbar-width:none]"
    >
      <div className="relative" style={{ height: virtual.getTotalSize() }}>
        {virtual.getVirtualItems().map(({ index, start }) => {
          const deal = deals[index];
          return (
            deal && (
              <div
                key={deal.id}
                ref={virtual.measureElement}
                data-index={index}
                className="absolute inset-x-0"
                style={{ top: start }}
              >
                <DraggableCard
                  deal={deal}
                  isStop={index === kept}
                  onFocus={setFocused}
                  open={deal.id === openId}
                  onOpen={onOpen}
                  onMenu={onMenu}
                />
              </div>
            )
          );
        })}
      </div>
      {children}
    </div>
  );
}

interface DraggableCardProps extends Pick<StageCardsProps, "onOpen" | "onMenu"> {
  deal: Deal;
  /** Tab stops here once a column; the arrow keys go on to the others. */
  isStop: boolean;
  onFocus: (id: string) => void;
  open: boolean;
}

const DraggableCard = memo(function DraggableCard(props: DraggableCardProps) {
  const { deal, isStop, onFocus, open, onOpen, onMenu } = props;
  const { setNodeRef, listeners, attributes, isDragging } = useDraggable({ id: deal.id });
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (isDragging) return;
    if (event.key === "Enter") onOpen(deal);
    else if (focusNextCard(event.currentTarget, event.key)) event.preventDefault();
    else listeners?.onKeyDown?.(event);
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button may not hold a heading
    <div
      ref={setNodeRef}
      {...attributes}
      {...listeners}
      data-card={deal.id}
      role="button"
      tabIndex={isStop ? 0 : -1}
      aria-roledescription="card that can be moved"
      onFocus={() => onFocus(deal.id)}
      onKeyDown={onKeyDown}
      onClick={() => onOpen(deal)}
      onContextMenu={(event) => onMenu(event, deal)}
      className={classes("select-none rounded-lg", isDragging && "opacity-40")}
    >
      <DealCard deal={deal} open={open} />
    </div>
  );
});
