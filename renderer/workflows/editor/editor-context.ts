/** Data that all parts of the workflow editor use. */
import { createContext, useContext } from "react";
import type { CustomField } from "../../../bridge/contract/tags.ts";

interface EditorContext {
  /** The event that starts the workflow. Null if something else does. */
  event: string | null;
  /** The custom fields of the deal or company that the workflow is about. */
  recordFields: readonly CustomField[];
  /** The custom fields of contacts. */
  ownFields: readonly CustomField[];
  tags: readonly string[];
  /** True after a failed save. Then each step shows what it still lacks. */
  showsMissing: boolean;
}

const Context = createContext<EditorContext>({
  event: null,
  recordFields: [],
  ownFields: [],
  tags: [],
  showsMissing: false,
});

export const EditorContextProvider = Context.Provider;
export const useEditorContext = () => useContext(Context);
