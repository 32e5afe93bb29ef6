/** One stage of the board with its deals and what they are worth. */
import { useDraggable, useDroppable } from "@dnd-kit/core";
import { CircleCheck, CircleX, Plus } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, memo } from "react";
import type { Deal, DealStageRecord } from "../../../domain/api/deals.ts";
import { isOpen, stageWinWeight } from "../../records/pipelines.ts";
import { classes } from "../../ui/classes.ts";
import { formatCents } from "../../ui/money.ts";
import { ColourDot } from "../../ui/pill.tsx";
import { focusNextCard } from "./arrow-keys.ts";
import { DealCard } from "./card.tsx";

interface StageColumnProps {
  stage: DealStageRecord;
  deals: readonly Deal[];
  /** Otherwise only the first cards are drawn. */
  isWhole: boolean;
  openId?: string;
  onOpen: (deal: Deal) => void;
  onAdd: (stageId: string) => void;
  onMenu: (event: MouseEvent, deal: Deal) => void;
}

const IN_SIGHT = 12;

export function StageColumn(props: StageColumnProps) {
  const { stage, deals, isWhole, openId, onOpen, onAdd, onMenu } = props;
  const { setNodeRef, isOver } = useDroppable({ id: stage.id });
  return (
    <section
      ref={setNodeRef}
      aria-label={stage.name}
      className={classes(
        "flex min-w-49 flex-1 flex-col border-line border-l first:border-l-0",
        isOver && "bg-accent-soft",
      )}
    >
      <ColumnHead stage={stage} deals={deals} />
      <div className="flex min-h-0 flex-1 scroll-py-1 flex-col gap-2 overflow-y-auto px-3 pt-1 pb-4 [scrollbar-width:none]">
        {(isWhole ? deals : deals.slice(0, IN_SIGHT)).map((deal) => (
          <DraggableCard
            key={deal.id}
            deal={deal}
            first={deal === deals[0]}
            open={deal.id === openId}
            onOpen={onOpen}
            onMenu={onMenu}
          />
        ))}
        <button
          type="button"
          onClick={() => onAdd(stage.id)}
          className="flex h-8.5 shrink-0 items-center justify-center gap-2 rounded-lg border border-edge border-dashed text-second hover:border-edge-strong hover:text-ink"
        >
          <Plus size={13} />
          Add deal
        </button>
      </div>
    </section>
  );
}

function ColumnHead({ stage, deals }: Pick<StageColumnProps, "stage" | "deals">) {
  const sum = deals.reduce((total, { value_cents }) => total + value_cents, 0);
  const weight = isOpen(stage) ? stageWinWeight(stage) : null;
  const percent = weight !== null && `${Math.round(weight * 100)}%`;
  return (
    <header className="shrink-0 px-3 pt-2.5 pb-2">
      <div className="flex items-center gap-2">
        <ColourDot color={stage.color || "var(--muted)"} />
        <h2 className="truncate font-semibold">{stage.name}</h2>
        {stage.is_won === 1 && (
          <CircleCheck size={14} role="img" aria-label="Won stage" className="text-success" />
        )}
        {stage.is_lost === 1 && (
          <CircleX size={14} role="img" aria-label="Lost stage" className="text-danger" />
        )}
        <span className="ml-auto text-second">{deals.length}</span>
      </div>
      <div
        title={percent ? `${percent} chance of winning` : undefined}
        className="truncate text-second text-small"
      >
        <span className="font-medium text-ink">{formatCents(sum)}</span>
        {weight !== null && ` · ${percent} · ${formatCents(Math.round(sum * weight))}`}
      </div>
    </header>
  );
}

interface DraggableCardProps {
  deal: Deal;
  /** Tab stops here once a column; the arrow keys go on to the others. */
  first: boolean;
  open: boolean;
  onOpen: (deal: Deal) => void;
  onMenu: (event: MouseEvent, deal: Deal) => void;
}

const DraggableCard = memo(function DraggableCard(props: DraggableCardProps) {
  const { deal, first, open, onOpen, onMenu } = props;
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
      tabIndex={first ? 0 : -1}
      aria-roledescription="card that can be moved"
      onKeyDown={onKeyDown}
      onClick={() => onOpen(deal)}
      onContextMenu={(event) => onMenu(event, deal)}
      className={classes(
        "shrink-0 select-none rounded-lg [contain-intrinsic-size:auto_100px] [content-visibility:auto]",
        isDragging && "opacity-40",
      )}
    >
      <DealCard deal={deal} open={open} />
    </div>
  );
});
