/** The pipeline as a board: a column a stage, and cards that are moved by hand or by keyboard. */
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
  /** What the filters leave. */
  deals: readonly Deal[];
  figures: readonly StageFigures[];
  openId?: string;
  onOpen: (deal: Deal) => void;
  onAdd: (stageId: string) => void;
  onMenu: (event: MouseEvent, deal: Deal) => void;
  onMove: (deal: Deal, stage: DealStageRecord) => void;
}

const NONE: readonly Deal[] = [];

export function DealsBoard(props: DealsBoardProps) {
  const { stages, deals, figures, openId, onOpen, onAdd, onMenu, onMove } = props;
  const [dragged, setDragged] = useState<Deal | null>(null);
  const byStage = useMemo(() => inColumns(deals), [deals]);
  /** A lost deal waits for its reason before it moves. */
  const [landing, setLanding] = useState<{ dealId: string; stageId: string } | null>(null);
  const onLanded = useCallback(() => setLanding(null), []);
  const sensors = useSensors(
    // A plain press opens the card.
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
      setLanding({ dealId: dragged.id, stageId: stage.id });
      onMove(dragged, stage);
    }
    setDragged(null);
  }

  const nameOf = (deal: UniqueIdentifier) => deals.find(({ id }) => id === deal)?.title ?? "";
  const placeOf = (over: { id: UniqueIdentifier } | null) =>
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
          onDragOver: ({ over }) => `Over ${placeOf(over)}.`,
          onDragEnd: ({ active, over }) => `${nameOf(active.id)} dropped on ${placeOf(over)}.`,
          onDragCancel: ({ active }) => `${nameOf(active.id)} stays where it was.`,
        },
      }}
      // The pointer decides; a card moved by keyboard has none.
      collisionDetection={(found) =>
        found.pointerCoordinates ? pointerWithin(found) : rectIntersection(found)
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
            deals={byStage.get(stage.id) ?? NONE}
            landing={landing?.stageId === stage.id ? landing.dealId : undefined}
            onLanded={onLanded}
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

function inColumns(deals: readonly Deal[]): ReadonlyMap<string, readonly Deal[]> {
  const columns = Map.groupBy(deals, ({ stage_id }) => stage_id);
  for (const column of columns.values()) column.sort((a, b) => a.position - b.position);
  return columns;
}

/** The arrow keys carry a card from column to column. */
const toNextColumn: KeyboardCoordinateGetter = (event, { context, currentCoordinates }) => {
  const step = { ArrowRight: 1, ArrowLeft: -1 }[event.code];
  if (!step) return undefined;
  event.preventDefault();
  const columns = [...context.droppableRects.values()].sort((a, b) => a.left - b.left);
  const at = columns.findLastIndex(({ left }) => left <= currentCoordinates.x + 1);
  const next = columns[at + step];
  return next && { x: next.left + 12, y: currentCoordinates.y };
};
