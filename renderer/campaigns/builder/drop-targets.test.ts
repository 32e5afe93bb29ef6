import { expect, test } from "vitest";
import type { Block } from "../../../domain/email-design/design.ts";
import { ROOT, zoneTarget } from "../../../domain/email-design/tree.ts";
import { targetOf, targetsFor, withBlockAt } from "./drop-targets.ts";

const text = (id: string) => ({ id, type: "text", props: {} }) as Block;
const box = (id: string, ...content: Block[]) =>
  ({ id, type: "container", props: {}, children: { content } }) as Block;
const BLOCKS = [text("a"), box("b", text("b1"), text("b2")), text("c")];
const END_OF_BOX = zoneTarget("b", "content");

const shape = (blocks: readonly Block[]): string =>
  blocks
    .map(({ id, children }) => id + (children ? `(${shape(children.content ?? [])})` : ""))
    .join(" ");
const find = (id: string) => [...BLOCKS, text("b1"), text("b2")].find((block) => block.id === id);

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
])("%s is dropped before %s", (id, target, expected) => {
  expect(shape(withBlockAt(BLOCKS, find(id) ?? text(id), target))).toBe(expected);
});

test("a block can be moved by keyboard to every position except into itself", () => {
  expect([...targetsFor("b", BLOCKS)]).toEqual(["a", "c", ROOT]);
  expect([...targetsFor("c", BLOCKS)]).toEqual(["a", "b", "b1", "b2", END_OF_BOX, ROOT]);
  expect([targetOf("b2", BLOCKS), targetOf("a", BLOCKS), targetOf("c", BLOCKS)]).toEqual([
    END_OF_BOX,
    "b",
    ROOT,
  ]);
});
