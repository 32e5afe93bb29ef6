/**
 * What the parts of a builder share besides the email: the selected block, the dragged block, and where it would be
 * dropped.
 */
import { createContext, useContext } from "react";
import { createStore, type StoreApi, useStore } from "zustand";
import type { Block, BlockType, StoredBlock } from "../../../domain/email-design/design.ts";
import type { RenderOptions } from "../../../domain/email-design/html/email.ts";
import { type DropTarget, everyBlock, withIds } from "../../../domain/email-design/tree.ts";

export interface DraggedBlock {
  type: BlockType;
  /** Undefined for a new block from the palette. */
  id?: string;
}

interface View {
  selected: string | null;
  hovered: string | null;
  dragged: DraggedBlock | null;
  /** Null while the block can't be dropped. */
  target: DropTarget | null;
  /** Null if the block is moved by keyboard. */
  pointer: { x: number; y: number } | null;
}

export const newView = (): StoreApi<View> =>
  createStore(() => ({
    selected: null,
    hovered: null,
    dragged: null,
    target: null,
    pointer: null,
  }));

export interface Builder {
  view: StoreApi<View>;
  editable: boolean;
  renderOptions: Omit<RenderOptions, "width">;
  /** Returns the blocks as they are now. */
  blocks: () => readonly Block[];
  /** Can be called at any time, even after the builder was closed. */
  editBlocks: (edit: (blocks: readonly Block[]) => Block[]) => void;
  drop: () => void;
}

export const BuilderContext = createContext<Builder | null>(null);

export function useBuilder(): Builder {
  const builder = useContext(BuilderContext);
  if (!builder) throw new Error("useBuilder has to be called inside an EmailBuilder.");
  return builder;
}

/** Draws the caller again only when the selected value changes, because there may be hundreds of callers. */
export const useView = <T>(select: (view: View) => T): T => useStore(useBuilder().view, select);

const blocksWithIds = new WeakMap<readonly StoredBlock[], readonly Block[]>();
const NONE: readonly StoredBlock[] = [];

/** Adds missing ids. The same blocks always get the same ids, although these are saved only with the next change. */
export function blocksOf(stored: readonly StoredBlock[] = NONE): readonly Block[] {
  const known = blocksWithIds.get(stored);
  if (known) return known;
  const isComplete = [...everyBlock(stored)].every(({ id }) => id);
  const blocks = isComplete ? (stored as readonly Block[]) : withIds(stored);
  blocksWithIds.set(stored, blocks);
  return blocks;
}
