/** Adds up the deals of each stage, so that the board can show the sums before thousands of deals are loaded. */

import type { Deal } from "./api/deals.ts";
import { DAY_MS } from "./durations.ts";

export interface StageFigures extends Pick<Deal, "stage_id" | "is_won" | "is_lost"> {
  count: number;
  /** Deals with one of the `HOT_TAGS`. */
  hot: number;
  value_cents: number;
  /** The value of the deals that were won after `since`. */
  won_cents: number;
  /** How many deals were closed, and the days that they took together. */
  ended: number;
  days: number;
}

export const HOT_TAGS = ["hot", "priority"];

export const isHot = ({ tags }: Pick<Deal, "tags">): boolean =>
  tags.some(({ name }) => HOT_TAGS.includes(name));

export function sumByStage(deals: readonly Deal[], since: string): StageFigures[] {
  const stages = new Map<string, StageFigures>();
  const start = Date.parse(since);
  for (const deal of deals) {
    const { stage_id, is_won, is_lost, value_cents, closed_at } = deal;
    let stage = stages.get(stage_id);
    if (!stage) {
      const none = { count: 0, hot: 0, value_cents: 0, won_cents: 0, ended: 0, days: 0 };
      stage = { stage_id, is_won, is_lost, ...none };
      stages.set(stage_id, stage);
    }
    stage.count++;
    stage.value_cents += value_cents;
    if (isHot(deal)) stage.hot++;
    if (!closed_at) continue;
    const end = Date.parse(closed_at);
    if (is_won && end >= start) stage.won_cents += value_cents;
    const length = (end - Date.parse(deal.created_at)) / DAY_MS;
    // A deal that was closed before it was entered says nothing about how long it took.
    if (length < 0) continue;
    stage.ended++;
    stage.days += length;
  }
  return [...stages.values()];
}

export const sumOf = <Name extends string>(
  rows: readonly Record<Name, number>[],
  name: Name,
): number => rows.reduce((sum, row) => sum + row[name], 0);
