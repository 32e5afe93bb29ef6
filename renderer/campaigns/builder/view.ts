/** What the parts of one builder share besides the letter: what is chosen, what is carried, and where it would land. */
import { createContext, useContext } from "react";
import { createStore, type StoreApi, useStore } from "zustand";
import type { Drawing } from "../../../domain/letter/html/page.ts";
import type { Block, BlockType, StoredBlock } from "../../../domain/letter/letter.ts";
import { type DropTarget, everyBlock, withIds } from "../../../domain/letter/tree.ts";

export interface Carried {
  type: BlockType;
  /** None yet of one from the palette. */
  id?: string;
}

interface View {
  selected: string | null;
  hovered: string | null;
  carried: Carried | null;
  /** Where it would land; null where it can't. */
  place: DropTarget | null;
  /** Of the pointer that carries it; null when it is carried by keyboard. */
  pointer: { x: number; y: number } | null;
}

export const newView = (): StoreApi<View> =>
  createStore(() => ({ selected: null, hovered: null, carried: null, place: null, pointer: null }));

export interface Builder {
  view: StoreApi<View>;
  editable: boolean;
  drawing: Omit<Drawing, "width">;
  /** As they are now. */
  blocks: () => readonly Block[];
  /** May be called at any time, also after the builder is gone. */
  editBlocks: (edit: (blocks: readonly Block[]) => Block[]) => void;
  /** Puts down what is carried. */
  drop: () => void;
}

export const BuilderContext = createContext<Builder | null>(null);

export function useBuilder(): Builder {
  const builder = useContext(BuilderContext);
  if (!builder) throw new Error("It is no part of a builder.");
  return builder;
}

/** Draws its caller again only when the answer changes: there may be hundreds of them. */
export const useView = <T>(select: (view: View) => T): T => useStore(useBuilder().view, select);

const identified = new WeakMap<readonly StoredBlock[], readonly Block[]>();
const NONE: readonly StoredBlock[] = [];

/** The same blocks have the same ids each time, though these are stored only with the next change. */
export function blocksOf(stored: readonly StoredBlock[] = NONE): readonly Block[] {
  const known = identified.get(stored);
  if (known) return known;
  const isComplete = [...everyBlock(stored)].every(({ id }) => id);
  const blocks = isComplete ? (stored as readonly Block[]) : withIds(stored);
  identified.set(stored, blocks);
  return blocks;
}
