/**
 * Moves deals between stages. A card is shown in its new stage at once, even if the list is loaded again in the
 * meantime. If the service refuses the move, the card goes back.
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

type MovedFields = Pick<
  Deal,
  "stage_id" | "position" | "stage_name" | "stage_color" | "is_won" | "is_lost" | "closed_at"
>;

interface Moves {
  /** The deals, with the moves that aren't stored yet. */
  deals: readonly Deal[];
  move: (deal: Deal, stage: DealStageRecord) => Promise<void>;
}

/**
 * While not all deals are loaded, `stageCounts` holds the number of deals in each stage. `onStored` gets the deal as
 * the service has stored it. `reload` is called after a refusal, to show what has changed on the service.
 */
export function useMoves(
  loaded: readonly Deal[],
  stageCounts: readonly StageFigures[] | null,
  onStored: (deal: Deal) => void,
  reload: () => void,
): Moves {
  const [pendingMoves, setPendingMoves] = useState<ReadonlyMap<string, MovedFields>>(new Map());
  /** The last request for each deal. */
  const lastRequests = useRef(new Map<string, Promise<unknown>>());
  const deals = useMemo(() => {
    const withMove = (deal: Deal) => {
      const moved = pendingMoves.get(deal.id);
      // Return the same object for other deals, so that their cards aren't rendered again.
      return moved ? { ...deal, ...moved } : deal;
    };
    return pendingMoves.size === 0 ? loaded : loaded.map(withMove);
  }, [loaded, pendingMoves]);

  const move = useCallback(
    async (deal: Deal, stage: DealStageRecord) => {
      if (deal.stage_id === stage.id) return;
      const reason = stage.is_lost ? await askLostReason() : null;
      const isInStage = ({ stage_id }: Pick<Deal, "stage_id">) => stage_id === stage.id;
      const position = stageCounts
        ? (stageCounts.find(isInStage)?.count ?? 0)
        : deals.filter(isInStage).length;
      const { name: stage_name, color: stage_color, is_won, is_lost } = stage;
      const moved = {
        stage_id: stage.id,
        // Puts the card at the end. A count wouldn't do, because deleted deals leave gaps in the positions.
        position: Number.POSITIVE_INFINITY,
        stage_name,
        stage_color,
        is_won,
        is_lost,
        closed_at: stageKind(stage) === stageKind(deal) ? deal.closed_at : new Date().toISOString(),
      };
      setPendingMoves((now) => new Map(now).set(deal.id, moved));
      try {
        const { moveToStage } = apiClient.deals;
        const send = () =>
          moveToStage(deal.id, stage.id, position, reason || undefined, deal.stage_id);
        // Each request names the former stage, so the move before it must be stored first.
        const request = Promise.resolve(lastRequests.current.get(deal.id)).then(send, send);
        lastRequests.current.set(deal.id, request);
        const saved = await request;
        if (saved) onStored(saved);
        void useAppStore.getState().refreshBadges();
      } catch (failure) {
        if (changedMeanwhile(failure)) {
          toast.error(`Somebody else has moved "${deal.title}" in the meantime.`);
        } else toast.error("Failed to move deal.", { description: cleanErrorMessage(failure) });
        reload();
      }
      // Keep a later move of the same deal.
      setPendingMoves((now) => {
        const remaining = new Map(now);
        if (now.get(deal.id) === moved) remaining.delete(deal.id);
        return remaining;
      });
    },
    [deals, stageCounts, onStored, reload],
  );
  return { deals, move };
}
