/** Replaces the page of a record that is loading, couldn't be loaded, or doesn't exist any more. */
import { useNavigate } from "react-router";
import type { Load } from "../../ui/use-load.ts";
import { EmptyState, PageLoading } from "../page-states.tsx";

interface RecordAbsentProps {
  load: { state: Load<unknown>["state"]; error?: string; reload: () => void };
  noun: string;
  /** The list to go back to. */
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

/** Returns null if the record doesn't exist. */
export const nullIfMissing = <T,>(document: Promise<T>): Promise<T | null> =>
  document.catch((failure) => {
    if (failure?.code === "NOT_FOUND") return null;
    throw failure;
  });
