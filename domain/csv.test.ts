import { expect, test } from "vitest";
import { csvCell, csvFile, unguardCell } from "./csv.ts";

test.each([
  ["=1+1", "'=1+1"],
  ["+14155550100", "'+14155550100"],
  ["\0=1+1", "'=1+1"],
  ["-5.50", "-5.50"],
  ["- maybe, later", `"'- maybe, later"`],
  ['say "hi"', '"say ""hi"""'],
  ["Ann;=1+41;", "Ann;'=1+41;"],
  ["x\t@SUM(1)", "x\t'@SUM(1)"],
  ['x;"=1+41"', `"x;'""=1+41"""`],
  ["well ;-)", "well ;-)"],
  ["To do:\n- oak\n=1+41\n-cmd|'/C calc'!A0", `"To do:\n- oak\n'=1+41\n'-cmd|'/C calc'!A0"`],
  [null, ""],
  [12.5, "12.5"],
])("the cell %j is written as %j", (value, expected) => {
  expect(csvCell(value)).toBe(expected);
});

test("with decimal commas, only numbers get them, and a negative one stays a number", () => {
  const rows = [
    [{ decimal: "-12.50" }, 9.5, "-12.50", "Ann, Bo", "Ann; Bo"],
    [{ decimal: "4829" }, null, "-12,50", "x,=1+1", "=1+1"],
  ];
  expect(csvFile(["Net tax", "Tax rate %"], rows, "comma").split("\r\n")).toEqual([
    "\ufeffNet tax;Tax rate %",
    `-12,50;9,5;-12.50;Ann, Bo;"Ann; Bo"`,
    "4829;;'-12,50;x,'=1+1;'=1+1",
  ]);
});

test.each(["+14155550100", "'tis", "Ann;=1+41;", "a;'=1", "x\n=1\n- oak", ";-)"])(
  "the cell %j is the same after an export and an import",
  (text) => {
    const written = csvCell(text);
    const read = /^"(.*)"$/s.exec(written)?.[1]?.replaceAll('""', '"');
    expect(unguardCell(read ?? written)).toBe(text);
  },
);
