import { expect, test } from "vitest";
import type { Block, StoredBlock } from "./design.ts";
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

/** "a b[c d] e" means three blocks, and b is a box that holds c and d. */
function blocksFrom(shape: string): Block[] {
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
  // Dropped on itself, or on a block inside.
  ["a z[b y[c]]", "z", zoneTarget("y", "content"), "a z[b y[c]]"],
  ["a z[b]", "z", "b", "a z[b]"],
  ["a z[b]", "z", zoneTarget("z", "content"), "a z[b]"],
  ["a b", "gone", "a", "a b"],
])("in %s, %s dropped on %s gives %s", (from, id, target, to) => {
  const before = blocksFrom(from);
  expect(shapeOf(moveBlock(before, id, target))).toBe(to);
  expect(shapeOf(before)).toBe(from);
});

test("a new block is put before the block on which it is dropped, otherwise at the end", () => {
  const [added] = blocksFrom("n") as [Block];
  const at = (target: string) => shapeOf(insertBlock(blocksFrom("a z[b]"), added, target));
  expect(["b", "z", zoneTarget("z", "content"), ROOT, "gone"].map(at)).toEqual([
    "a z[n b]",
    "a n z[b]",
    "a z[b n]",
    "a z[b] n",
    "a z[b] n",
  ]);
});

test("a copied block and all blocks inside get new ids", () => {
  const copied = duplicateBlock(blocksFrom("a z[b y[c]]"), "z");
  const ids = [...everyBlock(copied)].map(({ id }) => id);
  expect(new Set(ids).size).toBe(9);
  expect(copied[2]?.children?.content?.[0]?.props).toEqual(findBlock(copied, "b")?.block.props);
  expect(shapeOf(removeBlock(copied, copied[2]?.id ?? ""))).toBe("a z[b y[c]]");
});

test("blocks without an id get one, and others keep theirs", () => {
  const stored: StoredBlock[] = [
    { type: "container", props: {}, children: { content: [{ type: "text", props: {} }] } },
    { id: "mine", type: "text", props: {} },
  ];
  const ids = [...everyBlock(withIds(stored))].map(({ id }) => id);
  expect(new Set(ids).size).toBe(3);
  expect(ids.at(-1)).toBe("mine");
});

test("the colours of buttons are also removed inside boxes", () => {
  const plain = stripProps(blocksFrom("a z[b]"), "button", ["bgColor", "textColor"]);
  const buttons = [...everyBlock(plain)].filter(({ type }) => type === "button");
  expect(buttons.map(({ props }) => props)).toEqual([{ text: "a" }, { text: "b" }]);
});
