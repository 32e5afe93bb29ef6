import { expect, test } from "vitest";
import { dayFirstKeys } from "../../domain/typed.ts";
import { cellReader } from "./cells.ts";

const field = { headers: "", printed: false };
const VISITS = {
  place: { ...field, title: "Place", type: "line" },
  born: { ...field, title: "Birthday", type: "day" },
  guests: { ...field, title: "Guests", type: "count" },
  size: { ...field, title: "Size", type: ["Small", "Large"] },
} as const;

test("cells become values of their field's type, and unreadable ones are reported by the field's title", () => {
  const rows = [
    { place: "8/3/85", born: "8/3/1985", guests: "1,200", size: "small" },
    { place: null, born: "28/3/85", guests: "2.5", size: null },
    { place: null, born: "soon", guests: "-3", size: "huge" },
  ];
  const cells = cellReader(VISITS, dayFirstKeys(rows, false));
  expect(rows.map(cells.valuesOf)).toEqual([
    // Another cell of the column shows that the day comes first.
    { place: "8/3/85", born: "1985-03-08", guests: 1200, size: "Small" },
    { place: null, born: "1985-03-28", guests: null, size: null },
    { place: null, born: null, guests: null, size: null },
  ]);
  expect(cells.warnings()).toEqual([
    "Some values can't be read and were left out: Guests, Birthday, Size.",
  ]);
});
