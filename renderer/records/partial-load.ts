/** For pages that load several parts, and stay usable if one fails. */

/** Returns the loaded value. After an error, returns the fallback, and adds the label to `failed`. */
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
