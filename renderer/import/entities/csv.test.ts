import { expect, test } from "vitest";
import { parseCsv, sniffCsvDelimiter } from "./csv.ts";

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
])("%j is read as %j", (text, rows) => expect(parseCsv(text)).toEqual(rows));

test.each([
  ["a;b;c\n1,2,3,4,5", ";"],
  ["a\tb\tc,d", "\t"],
  ["a\tb;c", "\t"],
  ["a,b;c", ","],
  ['"a;b;c",d', ","],
  ['"two\nlines";b', ";"],
  ["name", ","],
])("%j is delimited by %j", (text, mark) => expect(sniffCsvDelimiter(text)).toBe(mark));

test("a long quoted text doesn't exhaust the reader", () => {
  const text = 'x ""quoted"" '.repeat(50_000);
  expect(parseCsv(`a,"${text}"`)[0]?.[1]).toBe(text.replaceAll('""', '"'));
});
