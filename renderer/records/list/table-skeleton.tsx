/** The placeholder of a list while its rows are loading. */
const SHARES = ["26%", "18%", "14%", "12%", "10%"];

export function TableSkeleton({ rows = 12, cols = 5 }: { rows?: number; cols?: number }) {
  const bone = "shrink-0 animate-breathe bg-fill";
  return (
    <div
      role="status"
      aria-label="Loading…"
      className="min-h-0 flex-1 overflow-hidden border-line border-t"
    >
      <div className="h-8 border-line border-b" />
      {Array.from({ length: rows }, (_, row) => (
        <div
          key={row}
          className="flex h-10 items-center gap-3 border-line border-b px-(--content-inset)"
        >
          <span className={`${bone} size-4 rounded-sm`} />
          <span className={`${bone} size-7 rounded-full`} />
          {Array.from({ length: cols }, (_, col) => (
            <span
              key={col}
              style={{ width: SHARES[col % SHARES.length] }}
              className={`${bone} h-2 rounded-sm`}
            />
          ))}
        </div>
      ))}
    </div>
  );
}
