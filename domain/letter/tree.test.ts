import { expect, test } from "vitest";
import type { Block, StoredBlock } from "./letter.ts";
import {
  duplicateBlock,
  everyBlock,
  findBlock,
  insertBlock,
  moveBlock,
  ROOT,
  removeBlock,
  stripProps,
  withIds,
  zoneTarget,
} from "./tree.ts";

/** "a b[c d] e" is a letter with a box that holds c and d. */
function letter(shape: string): Block[] {
  const lists: Block[][] = [[]];
  for (const [sign] of shape.matchAll(/\S/g)) {
    const list = lists.at(-1) as Block[];
    if (sign === "[") {
      const content: Block[] = [];
      Object.assign(list.at(-1) as Block, { type: "container", children: { content } });
      lists.push(content);
    } else if (sign === "]") lists.pop();
    else list.push({ id: sign, type: "button", props: { bgColor: "#000000", text: sign } });
  }
  return lists[0] as Block[];
}

const shapeOf = (blocks: readonly Block[]): string =>
  blocks
    .map(({ id, children }) => id + (children?.content ? `[${shapeOf(children.content)}]` : ""))
    .join(" ");

test.each([
  ["a b c", "a", "c", "b c a"],
  ["a b c", "c", "a", "c a b"],
  ["a b c", "a", ROOT, "b c a"],
  ["z[a b c]", "a", "b", "z[a b c]"],
  ["z[a b c]", "a", "c", "z[b a c]"],
  ["a z[b]", "a", zoneTarget("z", "content"), "z[b a]"],
  ["a z[b]", "b", "a", "b a z[]"],
  ["a z[b]", "b", ROOT, "a z[] b"],
  // Into itself, or into what it holds.
  ["a z[b y[c]]", "z", zoneTarget("y", "content"), "a z[b y[c]]"],
  ["a z[b]", "z", "b", "a z[b]"],
  ["a z[b]", "z", zoneTarget("z", "content"), "a z[b]"],
  ["a b", "gone", "a", "a b"],
])("in %s, %s dropped on %s gives %s", (from, id, target, to) => {
  const before = letter(from);
  expect(shapeOf(moveBlock(before, id, target))).toBe(to);
  expect(shapeOf(before)).toBe(from);
});

test("new blocks stand before what they are dropped on, and else at the end", () => {
  const [added] = letter("n") as [Block];
  const at = (target: string) => shapeOf(insertBlock(letter("a z[b]"), added, target));
  expect(["b", "z", zoneTarget("z", "content"), ROOT, "gone"].map(at)).toEqual([
    "a z[n b]",
    "a n z[b]",
    "a z[b n]",
    "a z[b] n",
    "a z[b] n",
  ]);
});

test("a copy has ids of its own at every depth", () => {
  const copied = duplicateBlock(letter("a z[b y[c]]"), "z");
  const ids = [...everyBlock(copied)].map(({ id }) => id);
  expect(new Set(ids).size).toBe(9);
  expect(copied[2]?.children?.content?.[0]?.props).toEqual(findBlock(copied, "b")?.block.props);
  expect(shapeOf(removeBlock(copied, copied[2]?.id ?? ""))).toBe("a z[b y[c]]");
});

test("templates get ids, and keep those that they have", () => {
  const stored: StoredBlock[] = [
    { type: "container", props: {}, children: { content: [{ type: "text", props: {} }] } },
    { id: "mine", type: "text", props: {} },
  ];
  const ids = [...everyBlock(withIds(stored))].map(({ id }) => id);
  expect(new Set(ids).size).toBe(3);
  expect(ids.at(-1)).toBe("mine");
});

test("colours of their own go from buttons in boxes too", () => {
  const plain = stripProps(letter("a z[b]"), "button", ["bgColor", "textColor"]);
  const buttons = [...everyBlock(plain)].filter(({ type }) => type === "button");
  expect(buttons.map(({ props }) => props)).toEqual([{ text: "a" }, { text: "b" }]);
});
