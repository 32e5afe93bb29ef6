import { useEffect, useRef, useState } from "react";
import { type Answer, NOTHING_FOUND, searchRecords } from "./search.ts";

/** Searches once typing pauses; the answer of an older search never replaces a newer one's. */
export function useRecordSearch(query: string): { answer: Answer; searching: boolean } {
  const [last, setLast] = useState<{ answer: Answer; query: string | null }>({
    answer: NOTHING_FOUND,
    query: null,
  });
  const opened = useRef(false);

  useEffect(() => {
    let latest = true;
    const search = async () => {
      const answer = await searchRecords(query);
      if (latest) setLast({ answer, query });
    };
    const pause = setTimeout(search, opened.current ? 150 : 0);
    opened.current = true;
    return () => {
      latest = false;
      clearTimeout(pause);
    };
  }, [query]);

  return { answer: last.answer, searching: last.query !== query };
}
