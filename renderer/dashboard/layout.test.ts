import { expect, test } from "vitest";
import { shownLayout } from "./arrangement.ts";
import { withDroppedCard, withMovedCard, withResizedCard, withTradedPlaces } from "./arranging.ts";
import {
  closedUp,
  type DashboardLayout,
  DEFAULT_DASHBOARD_LAYOUT,
  normalizeDashboardLayout,
  withCard,
} from "./layout.ts";

/** A layout from lines like "today 0 3 7 8": key, column, row, width, height. */
const arranged = (...lines: string[]): DashboardLayout =>
  lines.map((line) => {
    const [key = "", ...numbers] = line.split(" ");
    const [x = 0, y = 0, w = 0, h = 0] = numbers.map(Number);
    return { key, x, y, w, h };
  });

const places = (layout: DashboardLayout) =>
  layout.map(({ key, x, y, w, h }) => [key, x, y, w, h].join(" "));

test.each([
  ["nothing saved", null],
  ["an emptied dashboard", []],
  ["cards of another version", [{ key: "weather", x: 0, y: 0, w: 3, h: 3 }, null]],
])("%s shows the default", (_, saved) => {
  expect(normalizeDashboardLayout(saved)).toBe(DEFAULT_DASHBOARD_LAYOUT);
  expect(shownLayout(saved)).toEqual(shownLayout(null));
});

test("a damaged arrangement shows each card once, where its place can be read, in reading order", () => {
  const saved = [
    ...arranged("pipeline 0 8 5 7", "today 0 0 7 8", "today 7 0 5 8"),
    { key: "tasks", x: Number.NaN, y: 0, w: 7, h: 7 },
    { key: "activity", x: "0", y: null, w: 12, h: 8 },
  ];
  expect(places(shownLayout(saved))).toEqual(["today 0 0 7 8", "pipeline 0 8 5 7"]);
});

test("cards are drawn without gaps above them and within the columns", () => {
  const saved = arranged(
    "today 0 900000000 7 8",
    "stat_won 10 2 3 3",
    "tasks 9 1 3 1",
    "pipeline 0 5 0 7",
  );
  expect(places(closedUp(saved))).toEqual([
    "pipeline 0 0 1 7",
    "tasks 9 0 3 1",
    "stat_won 9 1 3 3",
    "today 0 7 7 8",
  ]);
});

test("a new card goes to the foot, and to the top of an empty dashboard", () => {
  expect(places(withCard(arranged("today 0 3 7 8"), "pipeline"))[1]).toBe("pipeline 0 11 5 7");
  expect(places(withCard([], "pipeline"))).toEqual(["pipeline 0 0 5 7"]);
});

const board = arranged(
  "glance_today 0 0 3 3",
  "stat_won 3 0 3 3",
  "glance_pipeline 9 0 3 3",
  "today 0 3 7 8",
  "pipeline 7 3 5 7",
  "activity 0 11 7 4",
);

test.each([
  // A card of the same size changes places.
  ["glance_today", [1, 0], { glance_today: "3 0", stat_won: "0 0" }],
  // Into free space it goes step by step.
  ["stat_won", [1, 0], { stat_won: "4 0" }],
  // Up or down it passes what is in the way, however high that is.
  ["activity", [0, -1], { activity: "0 3", today: "0 7" }],
  ["today", [0, 1], { today: "0 7", activity: "0 3" }],
  // The edges hold.
  ["glance_pipeline", [1, 0], {}],
  ["glance_today", [0, -1], {}],
  ["activity", [0, 1], {}],
] as const)("%s moved by %j", (key, step, moved: Record<string, string>) => {
  const expected = board.map(
    ({ key, x, y, w, h }) => `${key} ${moved[key] ?? `${x} ${y}`} ${w} ${h}`,
  );
  expect(places(withMovedCard(board, key, step))).toEqual(expected);
});

test("a card keeps within the columns and above its least size, and pushes others down", () => {
  const grown = withResizedCard(board, "today", [1, 0]);
  expect(places(grown)).toContain("today 0 3 8 8");
  expect(places(grown)).toContain("pipeline 7 11 5 7");
  expect(withResizedCard(board, "glance_pipeline", [1, 0])).toEqual(board);
  const smallest = withResizedCard(arranged("pipeline 0 0 3 4"), "pipeline", [-1, -1]);
  expect(places(smallest)).toEqual(["pipeline 0 0 3 4"]);
});

test("a card dropped mostly on another of its size changes places with it", () => {
  const [dropped, beside] = arranged("glance_today 8 1 3 3", "glance_today 7 0 3 3");
  const traded = withTradedPlaces(board, dropped as DashboardLayout[number]);
  expect(places(traded ?? [])).toContain("glance_today 9 0 3 3");
  expect(places(traded ?? [])).toContain("glance_pipeline 0 0 3 3");
  expect(withTradedPlaces(board, beside as DashboardLayout[number])).toBeNull();
});

const row = arranged("today 0 0 7 8", "pipeline 7 0 3 8", "stat_won 10 0 2 8", "activity 0 8 12 4");

test.each([
  ["a narrow card on a wide one", "stat_won 1 0 2 8", [2, 9, 0]],
  ["a wide card on narrow ones", "today 5 1 7 8", [5, 0, 3]],
  ["a card that only touches its neighbour", "today 1 0 7 8", [0, 7, 10]],
])("%s closes the row up", (_, line, columns) => {
  const [put] = arranged(line) as [DashboardLayout[number]];
  const after = withDroppedCard(row, put, []);
  expect(after.map(({ x }) => x)).toEqual([...columns, 0]);
  expect(after.map(({ y }) => y)).toEqual([0, 0, 0, 8]);
});

test("in another row, the others make room for a card", () => {
  const [put] = arranged("stat_won 3 9 2 8") as [DashboardLayout[number]];
  expect(withDroppedCard(row, put, board)).toBe(board);
});
