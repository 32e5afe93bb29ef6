/** What every part of the editor may draw on: the account's own fields and tags, and whether the steps tell what they lack. */
import { createContext, useContext } from "react";
import type { CustomField } from "../../../bridge/contract/tags.ts";

interface Surroundings {
  /** Of contacts. */
  ownFields: readonly CustomField[];
  tags: readonly string[];
  /** Somebody tried to save: from then on each step says what it still needs. */
  showsMissing: boolean;
}

const Context = createContext<Surroundings>({ ownFields: [], tags: [], showsMissing: false });

export const SurroundingsProvider = Context.Provider;
export const useSurroundings = () => useContext(Context);
