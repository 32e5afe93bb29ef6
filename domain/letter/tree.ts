/** Changing the blocks of a letter. Nothing here changes what it is given: each answers a new list. */
import {
  type Block,
  type BlockProps,
  type BlockType,
  type StoredBlock,
  zonesOf,
} from "./letter.ts";

export interface BlockPlace {
  /** The list that holds it. */
  list: readonly Block[];
  index: number;
  block: Block;
  /** Of the block whose zone it stands in; null at the top. */
  parentId: string | null;
  zone?: string;
}

/**
 * Where something is dropped: "canvas-root" is the end of the letter, "zone:<id>:<zone>" the end of that zone, and the id
 * of a block just before it.
 */
export type DropTarget = string;

export const ROOT: DropTarget = "canvas-root";
export const zoneTarget = (id: string, zone: string): DropTarget => `zone:${id}:${zone}`;

let count = 0;

export const newBlockId = (): string => `b_${Date.now().toString(36)}_${(++count).toString(36)}`;

/** Gives an id to each that has none. */
export function withIds(blocks: readonly StoredBlock[]): Block[] {
  return blocks.map(
    (block) =>
      ({
        ...block,
        id: block.id || newBlockId(),
        ...(block.children && { children: mapZones(block.children, withIds) }),
      }) as Block,
  );
}

/** Each block in the order in which it is read. */
export function* everyBlock<B extends StoredBlock>(blocks: readonly B[]): Generator<B> {
  for (const block of blocks) {
    yield block;
    for (const zone of zonesIn(block)) yield* everyBlock((block.children?.[zone] ?? []) as B[]);
  }
}

export function findBlock(
  list: readonly Block[],
  id: string,
  parent: Pick<BlockPlace, "parentId" | "zone"> = { parentId: null },
): BlockPlace | null {
  for (const [index, block] of list.entries()) {
    if (block.id === id) return { list, index, block, ...parent };
    for (const zone of zonesIn(block)) {
      const within = block.children?.[zone] ?? [];
      const found = findBlock(within, id, { parentId: block.id, zone });
      if (found) return found;
    }
  }
  return null;
}

export function updateBlock(
  blocks: readonly Block[],
  id: string,
  change: (block: Block) => Block,
): Block[] {
  return replaceBlock(blocks, id, (block) => [change(block)]);
}

/** With all that stands in it. */
export const removeBlock = (blocks: readonly Block[], id: string): Block[] =>
  replaceBlock(blocks, id, () => []);

/** The copy stands right behind it. */
export const duplicateBlock = (blocks: readonly Block[], id: string): Block[] =>
  replaceBlock(blocks, id, (block) => [block, copyBlock(block)]);

function copyBlock(block: Block): Block {
  const children = block.children && mapZones(block.children, (list) => list.map(copyBlock));
  const props = structuredClone(block.props);
  return { ...block, id: newBlockId(), props, ...(children && { children }) } as Block;
}

/** Takes properties away from all blocks of a type, so that they follow the letter's look. */
export function stripProps<Type extends BlockType>(
  blocks: readonly Block[],
  type: Type,
  keys: readonly (keyof BlockProps[Type])[],
): Block[] {
  return blocks.map((block) => {
    const isMeant = block.type === type && keys.some((key) => key in block.props);
    if (!isMeant && !block.children) return block;
    const kept = Object.entries(block.props).filter(
      ([key]) => !isMeant || !keys.includes(key as keyof BlockProps[Type]),
    );
    const children =
      block.children && mapZones(block.children, (list) => stripProps(list, type, keys));
    return { ...block, props: Object.fromEntries(kept), ...(children && { children }) } as Block;
  });
}

/** Places a block that wasn't in the letter. */
export function insertBlock(blocks: readonly Block[], block: Block, target: DropTarget): Block[] {
  const [, parentId, zone] = /^zone:([^:]*):(.*)$/.exec(target) ?? [];
  if (parentId && zone && findBlock(blocks, parentId)) {
    return updateBlock(blocks, parentId, (parent) => {
      const within = parent.children?.[zone] ?? [];
      return { ...parent, children: { ...parent.children, [zone]: [...within, block] } };
    });
  }
  return findBlock(blocks, target)
    ? replaceBlock(blocks, target, (before) => [block, before])
    : [...blocks, block];
}

/**
 * At the top a block takes the place of the one that it is dropped on: coming from above, it stands behind it. Dropped
 * into itself, it stays where it was.
 */
export function moveBlock(blocks: readonly Block[], id: string, target: DropTarget): Block[] {
  const moved = findBlock(blocks, id);
  const within = /^zone:([^:]*):/.exec(target)?.[1] ?? target;
  if (!moved || findBlock([moved.block], within)) return [...blocks];
  const others = removeBlock(blocks, id);
  const index = target === ROOT ? others.length : blocks.findIndex((block) => block.id === target);
  if (moved.parentId !== null || index < 0) return insertBlock(others, moved.block, target);
  return others.toSpliced(index, 0, moved.block);
}

function replaceBlock(
  blocks: readonly Block[],
  id: string,
  replace: (block: Block) => Block[],
): Block[] {
  return blocks.flatMap((block) => {
    if (block.id === id) return replace(block);
    if (!block.children) return [block];
    // What stays the same keeps its identity, so that only changed blocks are drawn anew.
    const children = mapZones(block.children, (list) => replaceBlock(list, id, replace));
    const isSame = Object.entries(children).every(([zone, list]) =>
      isSameList(list, block.children?.[zone]),
    );
    return [isSame ? block : ({ ...block, children } as Block)];
  });
}

const isSameList = (one: readonly Block[], other: readonly Block[] = []) =>
  one.length === other.length && one.every((block, index) => block === other[index]);

const mapZones = <From, To>(
  zones: { [zone: string]: From[] },
  change: (list: From[]) => To[],
): { [zone: string]: To[] } =>
  Object.fromEntries(Object.entries(zones).map(([zone, list]) => [zone, change(list)]));

/** In their order, with any that its type doesn't have behind them. */
const zonesIn = ({ type, children = {} }: StoredBlock): readonly string[] => [
  ...new Set([...zonesOf(type), ...Object.keys(children)]),
];
