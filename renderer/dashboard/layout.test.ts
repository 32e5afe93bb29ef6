import { expect, test } from "vitest";
import {
  addCard,
  type DashboardLayout,
  DEFAULT_DASHBOARD_LAYOUT,
  layoutWithoutGaps,
  normalizeDashboardLayout,
} from "./layout.ts";
import { layoutToShow } from "./layout-editor.ts";
import { dropCard, moveCard, resizeCard, swapCards } from "./move-cards.ts";

/** Builds a layout from lines like "today 0 3 7 8": key, column, row, width, height. */
const toLayout = (...lines: string[]): DashboardLayout =>
  lines.map((line) => {
    const [key = "", ...numbers] = line.split(" ");
    const [x = 0, y = 0, w = 0, h = 0] = numbers.map(Number);
    return { key, x, y, w, h };
  });

const toLines = (layout: DashboardLayout) =>
  layout.map(({ key, x, y, w, h }) => [key, x, y, w, h].join(" "));

test.each([
  ["nothing saved", null],
  ["an emptied dashboard", []],
  ["cards of another version", [{ key: "weather", x: 0, y: 0, w: 3, h: 3 }, null]],
])("%s shows the default", (_, saved) => {
  expect(normalizeDashboardLayout(saved)).toBe(DEFAULT_DASHBOARD_LAYOUT);
  expect(layoutToShow(saved)).toEqual(layoutToShow(null));
});

test("a damaged layout shows each card with a valid position once, in reading order", () => {
  const saved = [
    ...toLayout("pipeline 0 8 5 7", "today 0 0 7 8", "today 7 0 5 8"),
    { key: "tasks", x: Number.NaN, y: 0, w: 7, h: 7 },
    { key: "activity", x: "0", y: null, w: 12, h: 8 },
  ];
  expect(toLines(layoutToShow(saved))).toEqual(["today 0 0 7 8", "pipeline 0 8 5 7"]);
});

test("cards are shown within the columns, without gaps above them", () => {
  const saved = toLayout(
    "today 0 900000000 7 8",
    "stat_won 10 2 3 3",
    "tasks 9 1 3 1",
    "pipeline 0 5 0 7",
  );
  expect(toLines(layoutWithoutGaps(saved))).toEqual([
    "pipeline 0 0 1 7",
    "tasks 9 0 3 1",
    "stat_won 9 1 3 3",
    "today 0 7 7 8",
  ]);
});

test("a new card is added at the bottom, or at the top of an empty dashboard", () => {
  expect(toLines(addCard(toLayout("today 0 3 7 8"), "pipeline"))[1]).toBe("pipeline 0 11 5 7");
  expect(toLines(addCard([], "pipeline"))).toEqual(["pipeline 0 0 5 7"]);
});

const board = toLayout(
  "glance_today 0 0 3 3",
  "stat_won 3 0 3 3",
  "glance_pipeline 9 0 3 3",
  "today 0 3 7 8",
  "pipeline 7 3 5 7",
  "activity 0 11 7 4",
);

test.each([
  // Cards of the same size are swapped.
  ["glance_today", [1, 0], { glance_today: "3 0", stat_won: "0 0" }],
  // Into free space, the card moves by one column.
  ["stat_won", [1, 0], { stat_won: "4 0" }],
  // Up and down, it moves past the next card, whatever its height.
  ["activity", [0, -1], { activity: "0 3", today: "0 7" }],
  ["today", [0, 1], { today: "0 7", activity: "0 3" }],
  // At an edge, it stays.
  ["glance_pipeline", [1, 0], {}],
  ["glance_today", [0, -1], {}],
  ["activity", [0, 1], {}],
] as const)("%s moved by %j", (key, step, moved: Record<string, string>) => {
  const expected = board.map(
    ({ key, x, y, w, h }) => `${key} ${moved[key] ?? `${x} ${y}`} ${w} ${h}`,
  );
  expect(toLines(moveCard(board, key, step))).toEqual(expected);
});

test("a card stays within the columns, keeps its minimum size, and pushes others down", () => {
  const grown = resizeCard(board, "today", [1, 0]);
  expect(toLines(grown)).toContain("today 0 3 8 8");
  expect(toLines(grown)).toContain("pipeline 7 11 5 7");
  expect(resizeCard(board, "glance_pipeline", [1, 0])).toEqual(board);
  const smallest = resizeCard(toLayout("pipeline 0 0 3 4"), "pipeline", [-1, -1]);
  expect(toLines(smallest)).toEqual(["pipeline 0 0 3 4"]);
});

test("a card dropped mostly on another one of the same size is swapped with it", () => {
  const [dropped, besideOthers] = toLayout("glance_today 8 1 3 3", "glance_today 7 0 3 3");
  const swapped = swapCards(board, dropped as DashboardLayout[number]);
  expect(toLines(swapped ?? [])).toContain("glance_today 9 0 3 3");
  expect(toLines(swapped ?? [])).toContain("glance_pipeline 0 0 3 3");
  expect(swapCards(board, besideOthers as DashboardLayout[number])).toBeNull();
});

const row = toLayout("today 0 0 7 8", "pipeline 7 0 3 8", "stat_won 10 0 2 8", "activity 0 8 12 4");

test.each([
  ["a narrow card on a wide one", "stat_won 1 0 2 8", [2, 9, 0]],
  ["a wide card on narrow ones", "today 5 1 7 8", [5, 0, 3]],
  ["a card that only touches its neighbour", "today 1 0 7 8", [0, 7, 10]],
])("%s leaves no gap in the row", (_, line, columns) => {
  const [put] = toLayout(line) as [DashboardLayout[number]];
  const after = dropCard(row, put, []);
  expect(after.map(({ x }) => x)).toEqual([...columns, 0]);
  expect(after.map(({ y }) => y)).toEqual([0, 0, 0, 8]);
});

test("dropped in another row, a card pushes the others down", () => {
  const [put] = toLayout("stat_won 3 9 2 8") as [DashboardLayout[number]];
  expect(dropCard(row, put, board)).toBe(board);
});
