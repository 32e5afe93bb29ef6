import { expect, test } from "vitest";
import { findTrade, planStages, TRADES } from "./trades.ts";

test.each([
  ["Roofing & gutters", "home_services"],
  ["REAL ESTATE", "real_estate"],
  ["wedding photographer", "events"],
  ["consultant", "consultant"],
  ["Property and life insurance", "insurance"],
  ["lawn care", "home_services"],
  ["bétail", undefined],
  ["Something else", undefined],
  ["", undefined],
])("%j is %s", (typed, trade) => {
  expect(findTrade(typed)).toBe(trade);
});

test("every trade is found by its label and its id", () => {
  for (const [id, { label }] of Object.entries(TRADES)) {
    if (id !== "other") expect([findTrade(id), findTrade(label)]).toEqual([id, id]);
  }
});

test("every trade ends with one won and one lost stage", () => {
  for (const { stages } of Object.values(TRADES)) {
    const ends = planStages(stages).map(({ is_won, is_lost }) => `${is_won}${is_lost}`);
    expect(ends.slice(-3)).toEqual(["00", "10", "01"]);
  }
});
