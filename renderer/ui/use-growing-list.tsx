/**
 * Renders the beginning of a long list, and more as the user scrolls. For rows of any height:
 *
 *   const { drawn, end } = useGrowingList(notes);
 *   return <>{drawn.map((note) => <NoteCard key={note.id} {...note} />)}{end}</>;
 */
import { type ReactNode, useEffect, useState } from "react";
import { useNearness } from "./use-nearness.ts";

/** Rendering thousands of rows would block the page. */
const BATCH_SIZE = 50;

export function useGrowingList<Row>(
  rows: readonly Row[],
  batchSize = BATCH_SIZE,
): { drawn: readonly Row[]; end: ReactNode } {
  const [count, setCount] = useState(batchSize);
  return {
    drawn: rows.length > count ? rows.slice(0, count) : rows,
    end: rows.length > count && <End key={count} onNear={() => setCount(count + batchSize)} />,
  };
}

function End({ onNear }: { onNear: () => void }) {
  const { ref, isNear } = useNearness<HTMLDivElement>();
  useEffect(() => {
    if (isNear) onNear();
  }, [isNear]);
  return <div ref={ref} className="h-px" />;
}
