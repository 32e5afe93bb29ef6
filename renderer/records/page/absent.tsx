/** What stands in place of a record's page that isn't there: not yet, not now, or not any more. */
import { useNavigate } from "react-router";
import type { Load } from "../../ui/use-load.ts";
import { EmptyState, PageLoading } from "../page-states.tsx";

interface RecordAbsentProps {
  load: { state: Load<unknown>["state"]; error?: string; reload: () => void };
  noun: string;
  /** Where the others are. */
  list: { to: string; name: string };
}

export function RecordAbsent({ load, noun, list }: RecordAbsentProps) {
  const navigate = useNavigate();
  if (load.state === "loading") return <PageLoading />;
  const failed = load.state === "failed";
  return (
    <EmptyState
      variant="plain"
      tone="error"
      title={
        failed
          ? `Couldn't load this ${noun}.`
          : `${noun.charAt(0).toUpperCase()}${noun.slice(1)} not found.`
      }
      hint={failed ? load.error : "It may have been deleted."}
      actionLabel={failed ? "Try again" : `Back to ${list.name}`}
      onAction={failed ? load.reload : () => navigate(list.to)}
    />
  );
}

/** Null where there is none any more. */
export const orAbsent = <T,>(document: Promise<T>): Promise<T | null> =>
  document.catch((failure) => {
    if (failure?.code === "NOT_FOUND") return null;
    throw failure;
  });
