/**
 * Of a long list whose rows have any height, what somebody has scrolled to:
 *
 *   const { drawn, end } = useDrawn(notes);
 *   return <>{drawn.map((note) => <NoteCard key={note.id} {...note} />)}{end}</>;
 */
import { type ReactNode, useEffect, useState } from "react";
import { useNearness } from "./use-nearness.ts";

/** Thousands of rows would hold up the page, and hardly anybody reads so far. */
const AT_ONCE = 50;

export function useDrawn<Row>(
  rows: readonly Row[],
  atOnce = AT_ONCE,
): { drawn: readonly Row[]; end: ReactNode } {
  const [count, setCount] = useState(atOnce);
  return {
    drawn: rows.length > count ? rows.slice(0, count) : rows,
    end: rows.length > count && <End key={count} onNear={() => setCount(count + atOnce)} />,
  };
}

function End({ onNear }: { onNear: () => void }) {
  const { ref, isNear } = useNearness<HTMLDivElement>();
  useEffect(() => {
    if (isNear) onNear();
  }, [isNear]);
  return <div ref={ref} className="h-px" />;
}
