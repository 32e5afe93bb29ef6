/** Changes the blocks of a design. Each function returns a new list and leaves the old one unchanged. */
import {
  type Block,
  type BlockProps,
  type BlockType,
  type StoredBlock,
  zonesOf,
} from "./design.ts";

export interface FoundBlock {
  /** The list that contains the block. */
  list: readonly Block[];
  index: number;
  block: Block;
  /** The block that contains this one. Null at the top level. */
  parentId: string | null;
  zone?: string;
}

/**
 * A position for a dropped block: "canvas-root" is the end of the email, "zone:<id>:<zone>" is the end of a zone, and
 * the id of a block means just before this block.
 */
export type DropTarget = string;

export const ROOT: DropTarget = "canvas-root";
export const zoneTarget = (id: string, zone: string): DropTarget => `zone:${id}:${zone}`;

let count = 0;

export const newBlockId = (): string => `b_${Date.now().toString(36)}_${(++count).toString(36)}`;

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

/** Returns all blocks in reading order, including those inside other blocks. */
export function* everyBlock<B extends StoredBlock>(blocks: readonly B[]): Generator<B> {
  for (const block of blocks) {
    yield block;
    for (const zone of zonesIn(block)) yield* everyBlock((block.children?.[zone] ?? []) as B[]);
  }
}

export function findBlock(
  list: readonly Block[],
  id: string,
  parent: Pick<FoundBlock, "parentId" | "zone"> = { parentId: null },
): FoundBlock | null {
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

/** Also removes the blocks inside. */
export const removeBlock = (blocks: readonly Block[], id: string): Block[] =>
  replaceBlock(blocks, id, () => []);

/** Puts the copy right after the original. */
export const duplicateBlock = (blocks: readonly Block[], id: string): Block[] =>
  replaceBlock(blocks, id, (block) => [block, copyBlock(block)]);

function copyBlock(block: Block): Block {
  const children = block.children && mapZones(block.children, (list) => list.map(copyBlock));
  const props = structuredClone(block.props);
  return { ...block, id: newBlockId(), props, ...(children && { children }) } as Block;
}

/** Removes properties from all blocks of a type, so that they use the style of the design again. */
export function stripProps<Type extends BlockType>(
  blocks: readonly Block[],
  type: Type,
  keys: readonly (keyof BlockProps[Type])[],
): Block[] {
  return blocks.map((block) => {
    const isAffected = block.type === type && keys.some((key) => key in block.props);
    if (!isAffected && !block.children) return block;
    const kept = Object.entries(block.props).filter(
      ([key]) => !isAffected || !keys.includes(key as keyof BlockProps[Type]),
    );
    const children =
      block.children && mapZones(block.children, (list) => stripProps(list, type, keys));
    return { ...block, props: Object.fromEntries(kept), ...(children && { children }) } as Block;
  });
}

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
 * At the top level, the moved block gets the index of the target. So a block that comes from above is put behind its
 * target. A block that is dropped into itself doesn't move.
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
    // Keep the same object for unchanged blocks, so that only changed blocks are rendered again.
    const children = mapZones(block.children, (list) => replaceBlock(list, id, replace));
    const isSame = Object.entries(children).every(([zone, list]) =>
      isSameList(list, block.children?.[zone]),
    );
    return [isSame ? block : ({ ...block, children } as Block)];
  });
}

const isSameList = (a: readonly Block[], b: readonly Block[] = []) =>
  a.length === b.length && a.every((block, index) => block === b[index]);

const mapZones = <From, To>(
  zones: { [zone: string]: From[] },
  change: (list: From[]) => To[],
): { [zone: string]: To[] } =>
  Object.fromEntries(Object.entries(zones).map(([zone, list]) => [zone, change(list)]));

/** Returns the zones in their order, followed by stored zones that the type doesn't have. */
const zonesIn = ({ type, children = {} }: StoredBlock): readonly string[] => [
  ...new Set([...zonesOf(type), ...Object.keys(children)]),
];
