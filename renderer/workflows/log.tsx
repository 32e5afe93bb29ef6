import { type ReactNode, useState } from "react";
import { FailureLine } from "../ui/failure-line.tsx";
import { useLoad } from "../ui/use-load.ts";
import { usePoll } from "../ui/use-poll.ts";

interface LogProps<Entry> {
  /** The entries are loaded again whenever this object changes. */
  of: object;
  read: () => Promise<readonly Entry[]>;
  noun: "runs" | "deliveries";
  maxRows: number;
  none: string;
  children: (entry: Entry) => ReactNode;
}

const REFRESH_MS = 3_000;

export function Log<Entry extends { id: string }>(props: LogProps<Entry>) {
  const { of, read, noun, maxRows, none, children } = props;
  const load = useLoad(read, [of], { keep: true });
  usePoll(load.reload, REFRESH_MS);
  const [showsAll, setShowsAll] = useState(false);
  if (load.state === "loading") return <p className="py-1 text-muted">Loading {noun}…</p>;
  if (load.state === "failed") {
    return (
      <FailureLine onRetry={load.reload}>
        The {noun} didn’t load ({load.error}).
      </FailureLine>
    );
  }
  const { value: entries } = load;
  if (entries.length === 0) return <p className="py-1 text-second">{none}</p>;
  const shown = showsAll ? entries : entries.slice(0, maxRows);
  const hiddenCount = entries.length - shown.length;
  return (
    <>
      <ol>
        {shown.map((entry) => (
          <li key={entry.id} className="border-line border-t py-2 first:border-t-0">
            {children(entry)}
          </li>
        ))}
      </ol>
      {hiddenCount > 0 && (
        <p className="border-line border-t pt-2 text-muted text-small">
          …{hiddenCount} more older {noun}.{" "}
          <button
            type="button"
            onClick={() => setShowsAll(true)}
            className="font-medium text-ink underline"
          >
            Show them
          </button>
        </p>
      )}
    </>
  );
}

/** What another program has sent, as it is. */
export const LoggedText = ({ children }: { children: string }) => (
  <pre className="mt-2 max-h-60 overflow-y-auto whitespace-pre-wrap rounded-md bg-fill p-2.5 font-mono text-small [overflow-wrap:anywhere]">
    {children}
  </pre>
);
