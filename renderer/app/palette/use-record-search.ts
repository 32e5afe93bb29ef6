import { useEffect, useRef, useState } from "react";
import { EMPTY_RESULT, type SearchResult, searchRecords } from "./search.ts";

/** Searches when the user pauses typing. Ignores late replies to older queries. */
export function useRecordSearch(query: string): { result: SearchResult; searching: boolean } {
  const [last, setLast] = useState<{ result: SearchResult; query: string | null }>({
    result: EMPTY_RESULT,
    query: null,
  });
  const opened = useRef(false);

  useEffect(() => {
    let latest = true;
    const search = async () => {
      const result = await searchRecords(query);
      if (latest) setLast({ result, query });
    };
    const pause = setTimeout(search, opened.current ? 150 : 0);
    opened.current = true;
    return () => {
      latest = false;
      clearTimeout(pause);
    };
  }, [query]);

  return { result: last.result, searching: last.query !== query };
}
