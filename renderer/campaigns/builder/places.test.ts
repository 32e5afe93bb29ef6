import { expect, test } from "vitest";
import type { Block } from "../../../domain/letter/letter.ts";
import { ROOT, zoneTarget } from "../../../domain/letter/tree.ts";
import { placed, placeOf, placesFor } from "./places.ts";

const text = (id: string) => ({ id, type: "text", props: {} }) as Block;
const box = (id: string, ...content: Block[]) =>
  ({ id, type: "container", props: {}, children: { content } }) as Block;
const LETTER = [text("a"), box("b", text("b1"), text("b2")), text("c")];
const END_OF_BOX = zoneTarget("b", "content");

const shape = (blocks: readonly Block[]): string =>
  blocks
    .map(({ id, children }) => id + (children ? `(${shape(children.content ?? [])})` : ""))
    .join(" ");
const find = (id: string) => [...LETTER, text("b1"), text("b2")].find((one) => one.id === id);

test.each([
  ["a", "c", "b(b1 b2) a c"],
  ["a", ROOT, "b(b1 b2) c a"],
  ["a", "b", "a b(b1 b2) c"],
  ["c", "a", "c a b(b1 b2)"],
  ["c", "b2", "a b(b1 c b2)"],
  ["b1", END_OF_BOX, "a b(b2 b1) c"],
  ["b2", "c", "a b(b1) b2 c"],
  ["b", END_OF_BOX, "a b(b1 b2) c"],
  ["new", "b2", "a b(b1 new b2) c"],
])("%s dropped where the line before %s shows lands there", (id, place, expected) => {
  expect(shape(placed(LETTER, find(id) ?? text(id), place))).toBe(expected);
});

test("by keyboard a block reaches every place but those within itself", () => {
  expect([...placesFor("b", LETTER)]).toEqual(["a", "c", ROOT]);
  expect([...placesFor("c", LETTER)]).toEqual(["a", "b", "b1", "b2", END_OF_BOX, ROOT]);
  expect([placeOf("b2", LETTER), placeOf("a", LETTER), placeOf("c", LETTER)]).toEqual([
    END_OF_BOX,
    "b",
    ROOT,
  ]);
});
