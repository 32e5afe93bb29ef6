/** Pages that load several parts stay usable when one fails, and say which. */

/** The value of a side load, or the fallback; then its label joins the failed ones. */
export async function loadOrFallback<T>(
  load: Promise<T>,
  fallback: T,
  label: string,
  failed: string[],
): Promise<T> {
  try {
    return await load;
  } catch (failure) {
    failed.push(label);
    console.warn(`[load] ${label} failed:`, failure);
    return fallback;
  }
}

/** "notes, tasks and calls". */
export function joinLabels(labels: readonly string[]): string {
  const distinct = [...new Set(labels)];
  const last = distinct.pop() ?? "";
  return distinct.length ? `${distinct.join(", ")} and ${last}` : last;
}
