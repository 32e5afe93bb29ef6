/**
 * The cards of a stage. Only the visible ones are rendered, and the focused card with its neighbours, so that it keeps
 * the focus and the arrow keys find the next one.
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
  /** The deal that was just dropped here. It is added at the end, so the column scrolls to it when it arrives. */
  droppedId?: string;
  onRevealed: () => void;
  /** Shown below the last card. */
  children: ReactNode;
}

/** The height of a card with a contact and a title of one line. */
const ESTIMATED_HEIGHT_PX = 100;

export function StageCards(props: StageCardsProps) {
  const { deals, openId, onOpen, onMenu, droppedId, onRevealed, children } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const [focused, setFocused] = useState<string>();
  const tabStop = Math.max(
    0,
    deals.findIndex(({ id }) => id === (droppedId ?? focused)),
  );
  const virtual = useVirtualizer({
    count: deals.length,
    getScrollElement: () => scroller.current,
    getItemKey: (index) => deals[index]?.id ?? index,
    estimateSize: () => ESTIMATED_HEIGHT_PX,
    gap: 8,
    paddingStart: 4,
    overscan: 3,
    rangeExtractor(range) {
      const neighbours = [tabStop - 1, tabStop, tabStop + 1].filter((index) => index in deals);
      return [...new Set([...defaultRangeExtractor(range), ...neighbours])].sort((a, b) => a - b);
    },
  });

  useEffect(() => {
    const index = droppedId ? deals.findIndex(({ id }) => id === droppedId) : -1;
    if (index < 0) return;
    virtual.scrollToIndex(index);
    setFocused(droppedId);
    onRevealed();
  }, [droppedId, deals, virtual, onRevealed]);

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
                  isTabStop={index === tabStop}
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
  /** The Tab key stops at one card in each column. The arrow keys lead to the others. */
  isTabStop: boolean;
  onFocus: (id: string) => void;
  open: boolean;
}

const DraggableCard = memo(function DraggableCard(props: DraggableCardProps) {
  const { deal, isTabStop, onFocus, open, onOpen, onMenu } = props;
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
      tabIndex={isTabStop ? 0 : -1}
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
