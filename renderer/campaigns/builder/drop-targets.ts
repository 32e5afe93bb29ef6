/** A block can be dropped before another block, or at the end of the email or of a zone. */
import type { Block } from "../../../domain/email-design/design.ts";
import { zonesOf } from "../../../domain/email-design/design.ts";
import {
  type DropTarget,
  findBlock,
  insertBlock,
  moveBlock,
  ROOT,
  zoneTarget,
} from "../../../domain/email-design/tree.ts";
import type { DraggedBlock } from "./view.ts";

/** Returns all positions in reading order, for users without a pointer. */
export function* targetsFor(
  id: string | undefined,
  list: readonly Block[],
  end: DropTarget = ROOT,
): Generator<DropTarget> {
  for (const block of list) {
    if (block.id === id) continue;
    yield block.id;
    for (const zone of zonesOf(block.type)) {
      yield* targetsFor(id, block.children?.[zone] ?? [], zoneTarget(block.id, zone));
    }
  }
  yield end;
}

export function targetOf(id: string, blocks: readonly Block[]): DropTarget {
  const found = findBlock(blocks, id);
  if (!found) return ROOT;
  const next = found.list[found.index + 1];
  return next?.id ?? (found.parentId ? zoneTarget(found.parentId, found.zone ?? "") : ROOT);
}

/** Returns the position under the pointer: before the block in its upper half, after the block in its lower half. */
export function targetAt(x: number, y: number, { id }: DraggedBlock): DropTarget | null {
  const element = document
    .elementFromPoint(x, y)
    ?.closest<HTMLElement>("[data-block], [data-drop-zone]");
  if (!element || (id && element.closest(`[data-block="${id}"]`))) return null;
  const { block, dropZone } = element.dataset;
  if (!block) return dropZone ?? null;
  const { top, height } = element.getBoundingClientRect();
  if (y <= top + height / 2) return block;
  let next = element.nextElementSibling;
  while (next && !next.matches("[data-block]")) next = next.nextElementSibling;
  return (
    (next as HTMLElement | null)?.dataset.block ??
    element.parentElement?.closest<HTMLElement>("[data-drop-zone]")?.dataset.dropZone ??
    null
  );
}

export function withBlockAt(blocks: readonly Block[], block: Block, target: DropTarget): Block[] {
  const from = blocks.findIndex(({ id }) => id === block.id);
  if (from < 0 && !findBlock(blocks, block.id)) return insertBlock(blocks, block, target);
  const to = blocks.findIndex(({ id }) => id === target);
  // At the top level, `moveBlock` puts a block that comes from above behind its target. So name the block before the
  // target.
  const isDown = from >= 0 && to > from;
  return moveBlock(blocks, block.id, isDown ? (blocks[to - 1]?.id ?? target) : target);
}
