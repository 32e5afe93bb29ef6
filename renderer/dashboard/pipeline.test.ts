import { expect, test } from "vitest";
import type { ListedDeal } from "../../bridge/contract/deals.ts";
import type { DealStageRecord } from "../../domain/api/deals.ts";
import { linePoints } from "./cards/sparkline.tsx";
import { pipelineOf } from "./pipeline.ts";

const DAY = 86_400_000;
const now = new Date("2026-05-14T12:00:00Z");
const stage = (id: string, marks = {}) =>
  ({ id, is_won: 0, is_lost: 0, ...marks }) as DealStageRecord;
const deal = (stage_id: string, value_cents: number, days = 0, marks = {}) =>
  ({
    stage_id,
    value_cents,
    is_won: 0,
    is_lost: 0,
    updated_at: new Date(now.getTime() - days * DAY).toISOString(),
    ...marks,
  }) as ListedDeal;

test("deals count in their stage, won ones apart, and open ones go quiet after 30 days", () => {
  const stages = [
    stage("new"),
    stage("quote"),
    stage("won", { is_won: 1 }),
    stage("lost", { is_lost: 1 }),
  ];
  const deals = [
    deal("quote", 500, 31),
    deal("quote", 700, 30),
    deal("won", 9000, 90, { is_won: 1 }),
    deal("lost", 100, 90, { is_lost: 1 }),
  ];
  expect(pipelineOf(stages, deals, now)).toEqual({
    openStages: [
      { stage: stages[0], count: 0, valueCents: 0 },
      { stage: stages[1], count: 2, valueCents: 1200 },
    ],
    openCents: 1200,
    openCount: 2,
    wonCents: 9000,
    wonCount: 1,
    quietCount: 1,
  });
});

test("the line of a series rises from the floor to its highest count", () => {
  expect(linePoints([0, 2, 4])).toBe("0.0,22.0 50.0,12.0 100.0,2.0");
});
