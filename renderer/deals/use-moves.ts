/**
 * Moving deals between stages. A card stands in its new place at once, whatever answers are still on their way, and
 * goes home when the service refuses the move.
 */
import { useCallback, useMemo, useRef, useState } from "react";
import { toast } from "sonner";
import type { Deal, DealStageRecord } from "../../domain/api/deals.ts";
import type { StageFigures } from "../../domain/deal-figures.ts";
import { stageKind } from "../../domain/trades.ts";
import { apiClient } from "../api/client.ts";
import { changedMeanwhile } from "../records/form/changed-meanwhile.ts";
import { useAppStore } from "../stores/app.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { askLostReason } from "./lost-reason.tsx";

type Moved = Pick<
  Deal,
  "stage_id" | "position" | "stage_name" | "stage_color" | "is_won" | "is_lost" | "closed_at"
>;

interface Moves {
  /** The deals as they stand after the moves that are still under way. */
  deals: readonly Deal[];
  move: (deal: Deal, stage: DealStageRecord) => Promise<void>;
}

/**
 * `counted` tells how many deals each stage has while not all are loaded. `stored` takes the deal as the service answers
 * it; after a refusal, `reload` shows what has changed there.
 */
export function useMoves(
  loaded: readonly Deal[],
  counted: readonly StageFigures[] | null,
  stored: (deal: Deal) => void,
  reload: () => void,
): Moves {
  const [moving, setMoving] = useState<ReadonlyMap<string, Moved>>(new Map());
  /** The last move of each deal. */
  const sent = useRef(new Map<string, Promise<unknown>>());
  const deals = useMemo(() => {
    const asMoved = (deal: Deal) => {
      const moved = moving.get(deal.id);
      // Cards that stay as they are needn't be drawn again.
      return moved ? { ...deal, ...moved } : deal;
    };
    return moving.size === 0 ? loaded : loaded.map(asMoved);
  }, [loaded, moving]);

  const move = useCallback(
    async (deal: Deal, stage: DealStageRecord) => {
      if (deal.stage_id === stage.id) return;
      const reason = stage.is_lost ? await askLostReason() : null;
      const isThere = ({ stage_id }: Pick<Deal, "stage_id">) => stage_id === stage.id;
      const position = counted ? (counted.find(isThere)?.count ?? 0) : deals.filter(isThere).length;
      const { name: stage_name, color: stage_color, is_won, is_lost } = stage;
      const moved = {
        stage_id: stage.id,
        // Last, whatever gaps deleted deals have left.
        position: Number.POSITIVE_INFINITY,
        stage_name,
        stage_color,
        is_won,
        is_lost,
        closed_at: stageKind(stage) === stageKind(deal) ? deal.closed_at : new Date().toISOString(),
      };
      setMoving((now) => new Map(now).set(deal.id, moved));
      try {
        const { moveToStage } = apiClient.deals;
        const send = () =>
          moveToStage(deal.id, stage.id, position, reason || undefined, deal.stage_id);
        // Each move names where it began, so the one before has to be stored.
        const answering = Promise.resolve(sent.current.get(deal.id)).then(send, send);
        sent.current.set(deal.id, answering);
        const answer = await answering;
        if (answer) stored(answer);
        void useAppStore.getState().refreshBadges();
      } catch (failure) {
        if (changedMeanwhile(failure)) {
          toast.error(`Somebody else has moved "${deal.title}" in the meantime.`);
        } else toast.error("Failed to move deal.", { description: cleanErrorMessage(failure) });
        reload();
      }
      // A later move of the same deal has a place of its own.
      setMoving((now) => {
        const left = new Map(now);
        if (now.get(deal.id) === moved) left.delete(deal.id);
        return left;
      });
    },
    [deals, counted, stored, reload],
  );
  return { deals, move };
}
