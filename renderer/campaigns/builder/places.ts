/** Where a block can land: before another one, or at the end of the letter or of a zone. */
import type { Block } from "../../../domain/letter/letter.ts";
import { zonesOf } from "../../../domain/letter/letter.ts";
import {
  type DropTarget,
  findBlock,
  insertBlock,
  moveBlock,
  ROOT,
  zoneTarget,
} from "../../../domain/letter/tree.ts";
import type { Carried } from "./view.ts";

/** All of them in the order in which they are read, for who has no pointer. */
export function* placesFor(
  id: string | undefined,
  list: readonly Block[],
  end: DropTarget = ROOT,
): Generator<DropTarget> {
  for (const block of list) {
    if (block.id === id) continue;
    yield block.id;
    for (const zone of zonesOf(block.type)) {
      yield* placesFor(id, block.children?.[zone] ?? [], zoneTarget(block.id, zone));
    }
  }
  yield end;
}

/** Where it stands already. */
export function placeOf(id: string, blocks: readonly Block[]): DropTarget {
  const found = findBlock(blocks, id);
  if (!found) return ROOT;
  const next = found.list[found.index + 1];
  return next?.id ?? (found.parentId ? zoneTarget(found.parentId, found.zone ?? "") : ROOT);
}

/** What lies under the pointer decides: the upper half of a block stands for the place before it. */
export function placeAt(x: number, y: number, { id }: Carried): DropTarget | null {
  const at = document
    .elementFromPoint(x, y)
    ?.closest<HTMLElement>("[data-block], [data-drop-zone]");
  if (!at || (id && at.closest(`[data-block="${id}"]`))) return null;
  const { block, dropZone } = at.dataset;
  if (!block) return dropZone ?? null;
  const { top, height } = at.getBoundingClientRect();
  if (y <= top + height / 2) return block;
  let next = at.nextElementSibling;
  while (next && !next.matches("[data-block]")) next = next.nextElementSibling;
  return (
    (next as HTMLElement | null)?.dataset.block ??
    at.parentElement?.closest<HTMLElement>("[data-drop-zone]")?.dataset.dropZone ??
    null
  );
}

export function placed(blocks: readonly Block[], block: Block, place: DropTarget): Block[] {
  const from = blocks.findIndex(({ id }) => id === block.id);
  if (from < 0 && !findBlock(blocks, block.id)) return insertBlock(blocks, block, place);
  const to = blocks.findIndex(({ id }) => id === place);
  // At the top, what comes from above takes the place of the block that it is dropped on.
  const isDown = from >= 0 && to > from;
  return moveBlock(blocks, block.id, isDown ? (blocks[to - 1]?.id ?? place) : place);
}
