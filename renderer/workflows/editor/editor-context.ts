/** Data that all parts of the workflow editor use. */
import { createContext, useContext } from "react";
import type { CustomField } from "../../../bridge/contract/tags.ts";

interface EditorContext {
  /** The custom fields of contacts. */
  ownFields: readonly CustomField[];
  tags: readonly string[];
  /** True after a failed save. Then each step shows what it still lacks. */
  showsMissing: boolean;
}

const Context = createContext<EditorContext>({ ownFields: [], tags: [], showsMissing: false });

export const EditorContextProvider = Context.Provider;
export const useEditorContext = () => useContext(Context);
