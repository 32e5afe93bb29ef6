import { cleanErrorMessage } from "./error-text.ts";
import { useDebounced } from "./use-debounced.ts";
import { useLoad } from "./use-load.ts";

export interface Search<Found> {
  /** Until the new results arrive, those of the text before. */
  results: readonly Found[];
  /** The results don't belong to the typed text yet. */
  isWaiting: boolean;
  /** Why the search failed, or an empty text. */
  error: string;
  retry: () => void;
}

/** Searches while the user types into a field that offers the results. */
export function useSearch<Found>(
  typed: string,
  find: (text: string) => Promise<readonly Found[]>,
): Search<Found> {
  const text = useDebounced(typed);
  const load = useLoad(() => resultsOrError(text, find), [text], { keep: true });
  const found = load.state === "loaded" ? load.value : { text: null, results: [], error: "" };
  const isWaiting = found.text !== typed || (load.state === "loaded" && load.refreshing);
  return {
    results: found.results,
    isWaiting,
    error: isWaiting ? "" : found.error,
    retry: load.reload,
  };
}

/** An error is a result, too, so that no older results are offered for this text. */
async function resultsOrError<Found>(
  text: string,
  find: (text: string) => Promise<readonly Found[]>,
) {
  try {
    return { text, results: await find(text), error: "" };
  } catch (failure) {
    return { text, results: [], error: cleanErrorMessage(failure) };
  }
}
