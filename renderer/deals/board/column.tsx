import { useDroppable } from "@dnd-kit/core";
import { CircleCheck, CircleX, Plus } from "lucide-react";
import type { DealStageRecord } from "../../../domain/api/deals.ts";
import type { StageFigures } from "../../../domain/deal-figures.ts";
import { isOpen, stageWinWeight } from "../../records/pipelines.ts";
import { classes } from "../../ui/classes.ts";
import { formatCents } from "../../ui/money.ts";
import { ColourDot } from "../../ui/pill.tsx";
import { StageCards, type StageCardsProps } from "./cards.tsx";

interface StageColumnProps extends Omit<StageCardsProps, "children"> {
  stage: DealStageRecord;
  /** Undefined if the stage has no deals. */
  figures: StageFigures | undefined;
  onAdd: (stageId: string) => void;
}

export function StageColumn({ stage, figures, onAdd, ...cards }: StageColumnProps) {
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
      <ColumnHead stage={stage} figures={figures} />
      <StageCards {...cards}>
        <button
          type="button"
          onClick={() => onAdd(stage.id)}
          className="mt-2 flex h-8.5 w-full items-center justify-center gap-2 rounded-lg border border-edge border-dashed text-second hover:border-edge-strong hover:text-ink"
        >
          <Plus size={13} />
          Add deal
        </button>
      </StageCards>
    </section>
  );
}

function ColumnHead({ stage, figures }: Pick<StageColumnProps, "stage" | "figures">) {
  const { count = 0, value_cents: sum = 0 } = figures ?? {};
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
        <span className="ml-auto text-second">{count}</span>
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
