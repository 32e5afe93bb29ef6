/** Placeholders with the shape of the coming content. Never cover content with a spinner. */
import { classes } from "./classes.ts";

export function Bone({ className }: { className: string }) {
  return <span className={classes("block shrink-0 bg-fill", className)} />;
}

const BAR_WIDTHS = ["w-28", "w-36", "w-24", "w-32", "w-40", "w-30"];

/** Rows of a list, each with a checkbox, an avatar and `columns` bars. */
export function ListLoading({ rows = 8, columns = 4 }: { rows?: number; columns?: number }) {
  return (
    <div role="status" aria-label="Loading…" className="animate-breathe">
      {Array.from({ length: rows }, (_, row) => (
        <div key={row} className="flex h-10 items-center gap-3 border-line border-b px-3">
          <Bone className="size-4 rounded-sm" />
          <Bone className="size-7 rounded-full" />
          {Array.from({ length: columns }, (_, column) => (
            <span key={column} className="min-w-0 flex-1 overflow-hidden">
              <Bone
                className={`h-2 rounded-sm ${BAR_WIDTHS[(row + column * 2) % BAR_WIDTHS.length]}`}
              />
            </span>
          ))}
        </div>
      ))}
    </div>
  );
}

export function CardLoading() {
  return (
    <p role="status" className="px-4 py-3 text-muted">
      Loading…
    </p>
  );
}
