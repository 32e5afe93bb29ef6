import { useEffect, useRef, useState } from "react";
import type { ListedDeal } from "../../../bridge/contract/deals.ts";
import { bridge } from "../../api/forward.ts";
import { type Found, NOTHING_FOUND, searchRecords } from "./search.ts";

/** Searches once typing pauses; the answer of an older search never replaces a newer one's. */
export function useRecordSearch(query: string): { found: Found; searching: boolean } {
  const [answer, setAnswer] = useState<{ found: Found; query: string | null }>({
    found: NOTHING_FOUND,
    query: null,
  });
  const [allDeals] = useState(() => keepRead(() => bridge.deals.list({ customFields: false })));
  const opened = useRef(false);

  useEffect(() => {
    let latest = true;
    const search = async () => {
      const found = await searchRecords(query, allDeals);
      if (latest) setAnswer({ found, query });
    };
    const pause = setTimeout(search, opened.current ? 150 : 0);
    opened.current = true;
    return () => {
      latest = false;
      clearTimeout(pause);
    };
  }, [query, allDeals]);

  return { found: answer.found, searching: answer.query !== query };
}

/** Reads once and keeps the answer; after a failure it reads again. */
function keepRead(read: () => Promise<ListedDeal[]>): () => Promise<ListedDeal[]> {
  let kept: Promise<ListedDeal[]> | null = null;
  return () => {
    kept ??= read().catch((failure) => {
      kept = null;
      throw failure;
    });
    return kept;
  };
}
