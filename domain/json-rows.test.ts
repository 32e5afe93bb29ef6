import { expect, test } from "vitest";
import { rowReader } from "./json-rows.ts";

function read(text: string, pieceLength: number) {
  const rows: [string, unknown][] = [];
  const reader = rowReader(2, (list, row) => rows.push([list, JSON.parse(row)]));
  for (let at = 0; at < text.length; at += pieceLength)
    reader.add(text.slice(at, at + pieceLength));
  return { rows, rest: JSON.parse(reader.rest()) };
}

const document = {
  a: [{ text: 'a "quoted" ] and } and \\', more: { list: [1, { x: 2 }] } }, {}],
  empty: [],
  version: 2,
  other: { list: [{ y: 1 }, 2], n: 1 },
  b: [{ text: "\\\\" }],
};

test.each([1, 7, 10_000])(
  "returns the rows of a document that arrives in pieces of %i",
  (length) => {
    const rest = { ...document, a: [], b: [] };
    const rows = [...document.a.map((row) => ["a", row]), ...document.b.map((row) => ["b", row])];
    expect(read(JSON.stringify(document), length)).toEqual({ rows, rest });
    expect(read(JSON.stringify(document, null, 2), length)).toEqual({ rows, rest });
  },
);

test("a name may be written with escapes", () => {
  expect(read('{"\\u0061\\"b" : [{}]}', 100)).toEqual({ rows: [['a"b', {}]], rest: { 'a"b': [] } });
});

test("values that aren't objects stay in the document", () => {
  expect(read('{"a":[{}, 7 ]}', 100)).toEqual({ rows: [["a", {}]], rest: { a: [7] } });
});
