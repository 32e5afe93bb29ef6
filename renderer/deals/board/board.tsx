/** The board of a pipeline. Its cards can be dragged by mouse and by keyboard. */
import {
  DndContext,
  type DragEndEvent,
  DragOverlay,
  KeyboardCode,
  type KeyboardCoordinateGetter,
  KeyboardSensor,
  PointerSensor,
  pointerWithin,
  rectIntersection,
  type UniqueIdentifier,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import { type MouseEvent, useCallback, useMemo, useState } from "react";
import type { Deal, DealStageRecord } from "../../../domain/api/deals.ts";
import type { StageFigures } from "../../../domain/deal-figures.ts";
import { DealCard } from "./card.tsx";
import { StageColumn } from "./column.tsx";

interface DealsBoardProps {
  stages: readonly DealStageRecord[];
  /** The deals that match the filters. */
  deals: readonly Deal[];
  figures: readonly StageFigures[];
  openId?: string;
  onOpen: (deal: Deal) => void;
  onAdd: (stageId: string) => void;
  onMenu: (event: MouseEvent, deal: Deal) => void;
  onMove: (deal: Deal, stage: DealStageRecord) => void;
}

const NO_DEALS: readonly Deal[] = [];

export function DealsBoard(props: DealsBoardProps) {
  const { stages, deals, figures, openId, onOpen, onAdd, onMenu, onMove } = props;
  const [dragged, setDragged] = useState<Deal | null>(null);
  const byStage = useMemo(() => groupByStage(deals), [deals]);
  /**
   * The last dropped deal. Its column scrolls to it when it arrives, which may take a while: a lost deal first needs a
   * reason.
   */
  const [dropped, setDropped] = useState<{ dealId: string; stageId: string } | null>(null);
  const onRevealed = useCallback(() => setDropped(null), []);
  const sensors = useSensors(
    // Without movement it is a click, which opens the card.
    useSensor(PointerSensor, { activationConstraint: { distance: 5 } }),
    useSensor(KeyboardSensor, {
      coordinateGetter: toNextColumn,
      keyboardCodes: {
        start: [KeyboardCode.Space],
        cancel: [KeyboardCode.Esc],
        end: [KeyboardCode.Space, KeyboardCode.Enter],
      },
    }),
  );

  function drop({ over }: DragEndEvent) {
    const stage = stages.find(({ id }) => id === over?.id);
    if (dragged && stage) {
      setDropped({ dealId: dragged.id, stageId: stage.id });
      onMove(dragged, stage);
    }
    setDragged(null);
  }

  const nameOf = (deal: UniqueIdentifier) => deals.find(({ id }) => id === deal)?.title ?? "";
  const stageNameOf = (over: { id: UniqueIdentifier } | null) =>
    stages.find(({ id }) => id === over?.id)?.name ?? "no stage";
  return (
    <DndContext
      sensors={sensors}
      accessibility={{
        screenReaderInstructions: {
          draggable:
            "The arrow keys go to other cards. Press Space to lift the card, the arrow keys to carry it, and Enter to drop it.",
        },
        announcements: {
          onDragStart: ({ active }) => `${nameOf(active.id)} lifted.`,
          onDragOver: ({ over }) => `Over ${stageNameOf(over)}.`,
          onDragEnd: ({ active, over }) => `${nameOf(active.id)} dropped on ${stageNameOf(over)}.`,
          onDragCancel: ({ active }) => `${nameOf(active.id)} stays where it was.`,
        },
      }}
      // By mouse, the column under the pointer counts. By keyboard there is no pointer, so the card's position counts.
      collisionDetection={(collision) =>
        collision.pointerCoordinates ? pointerWithin(collision) : rectIntersection(collision)
      }
      onDragStart={({ active }) => setDragged(deals.find(({ id }) => id === active.id) ?? null)}
      onDragEnd={drop}
      onDragCancel={() => setDragged(null)}
    >
      <div className="hv-more-aside min-h-0 flex-1 border-line border-t px-[calc(var(--content-inset)-0.75rem)]">
        {stages.map((stage) => (
          <StageColumn
            key={stage.id}
            stage={stage}
            figures={figures.find(({ stage_id }) => stage_id === stage.id)}
            deals={byStage.get(stage.id) ?? NO_DEALS}
            droppedId={dropped?.stageId === stage.id ? dropped.dealId : undefined}
            onRevealed={onRevealed}
            openId={openId}
            onOpen={onOpen}
            onAdd={onAdd}
            onMenu={onMenu}
          />
        ))}
      </div>
      <DragOverlay dropAnimation={null} className="hv-dragged">
        {dragged && <DealCard deal={dragged} floating />}
      </DragOverlay>
    </DndContext>
  );
}

function groupByStage(deals: readonly Deal[]): ReadonlyMap<string, readonly Deal[]> {
  const columns = Map.groupBy(deals, ({ stage_id }) => stage_id);
  for (const column of columns.values()) column.sort((a, b) => a.position - b.position);
  return columns;
}

const toNextColumn: KeyboardCoordinateGetter = (event, { context, currentCoordinates }) => {
  const step = { ArrowRight: 1, ArrowLeft: -1 }[event.code];
  if (!step) return undefined;
  event.preventDefault();
  const columns = [...context.droppableRects.values()].sort((a, b) => a.left - b.left);
  const at = columns.findLastIndex(({ left }) => left <= currentCoordinates.x + 1);
  const next = columns[at + step];
  return next && { x: next.left + 12, y: currentCoordinates.y };
};
