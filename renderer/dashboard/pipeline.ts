/** What the deals come to, stage by stage, and which of them have gone quiet. */
import type { ListedDeal } from "../../bridge/contract/deals.ts";
import type { DealStageRecord } from "../../domain/api/deals.ts";

export interface StageFigures {
  stage: DealStageRecord;
  count: number;
  valueCents: number;
}

export interface Pipeline {
  /** Those in which a deal is neither won nor lost. */
  openStages: StageFigures[];
  openCents: number;
  openCount: number;
  wonCents: number;
  wonCount: number;
  quietCount: number;
}

/** An open deal without a change for longer has gone quiet. */
export const STALE_DEAL_DAYS = 30;

export function pipelineOf(
  stages: readonly DealStageRecord[],
  deals: readonly ListedDeal[],
  now: Date,
): Pipeline {
  const byStage = Map.groupBy(deals, ({ stage_id }) => stage_id);
  const openStages = stages
    .filter((stage) => !stage.is_won && !stage.is_lost)
    .map((stage) => {
      const own = byStage.get(stage.id) ?? [];
      return { stage, count: own.length, valueCents: centsOf(own) };
    });
  const open = deals.filter((deal) => !deal.is_won && !deal.is_lost);
  const won = deals.filter((deal) => deal.is_won);
  const quietSince = now.getTime() - STALE_DEAL_DAYS * 86_400_000;
  return {
    openStages,
    openCents: openStages.reduce((sum, { valueCents }) => sum + valueCents, 0),
    openCount: open.length,
    wonCents: centsOf(won),
    wonCount: won.length,
    quietCount: open.filter(({ updated_at }) => Date.parse(updated_at) < quietSince).length,
  };
}

const centsOf = (deals: readonly ListedDeal[]): number =>
  deals.reduce((sum, { value_cents }) => sum + value_cents, 0);
