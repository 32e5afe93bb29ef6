import { expect, test } from "vitest";
import { eachCsvRow, sniffCsvDelimiter } from "./csv-rows.ts";

const rowsOf = (text: string) => [...eachCsvRow(text, { delimiter: "," })];

test.each([
  ['a,"b,c",d', [["a", "b,c", "d"]]],
  ['"say ""hi"""', [['say "hi"']]],
  ['5" pipe,x', [['5" pipe', "x"]]],
  ['"ab"c"d",e', [['abc"d"', "e"]]],
  ['"two\r\nlines",b', [["two\r\nlines", "b"]]],
  ["a\r\nb\rc\nd\n", [["a"], ["b"], ["c"], ["d"]]],
  ["a,\n\nb,", [["a", ""], [""], ["b", ""]]],
  ['a,"never closed\nb', [["a", "never closed\nb"]]],
  ["", []],
])("%j is read as %j", (text, rows) => expect(rowsOf(text)).toEqual(rows));

test.each([
  ["a;b;c\n1,2,3,4,5", ";"],
  ["a\tb\tc,d", "\t"],
  ["a\tb;c", "\t"],
  ["a,b;c", ","],
  ['"a;b;c",d', ","],
  ['"two\nlines";b', ";"],
  ["\n\na;b", ";"],
  ["a|b", "|"],
  ["name", ","],
])("%j is delimited by %j", (text, mark) => expect(sniffCsvDelimiter(text)).toBe(mark));

test("a long quoted text doesn't exhaust the reader", () => {
  const text = 'x ""quoted"" '.repeat(50_000);
  expect(rowsOf(`a,"${text}"`)[0]?.[1]).toBe(text.replaceAll('""', '"'));
});
