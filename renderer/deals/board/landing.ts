/** Brings a dropped card into sight: it stands last, which in a long column is far below. */
import { useCallback, useEffect, useRef } from "react";
import type { Deal } from "../../../domain/api/deals.ts";

interface Landing {
  dealId: string;
  stageId: string;
}

export function useLanding(byStage: ReadonlyMap<string, readonly Deal[]>) {
  const expected = useRef<Landing>(null);
  useEffect(() => {
    const { dealId, stageId } = expected.current ?? {};
    // A lost deal waits for its reason before it moves.
    if (!stageId || !byStage.get(stageId)?.some(({ id }) => id === dealId)) return;
    expected.current = null;
    document.querySelector(`[data-card="${dealId}"]`)?.scrollIntoView({ block: "nearest" });
  }, [byStage]);
  return useCallback((landing: Landing) => {
    expected.current = landing;
  }, []);
}
