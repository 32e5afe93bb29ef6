/** The rows that the lists fetched last, so that a page opened again shows them while it asks for fresh ones. */

export type CachedKind = "contacts" | "companies" | "deals";

export const LIST_CACHE_TTL_MS = 30_000;

interface Entry {
  rows: unknown;
  fetchedAt: number;
}

const entries = new Map<string, Entry>();

export const listCacheKey = (kind: CachedKind, key: string) => `${kind}::${key}`;

export const listCache = {
  /** Rows no older than `maxAgeMs`, or null. They are shared: readers replace them, and change none. */
  getCached<Rows>(kind: CachedKind, key: string, maxAgeMs = LIST_CACHE_TTL_MS): Rows | null {
    const entry = entries.get(listCacheKey(kind, key));
    return entry && Date.now() - entry.fetchedAt <= maxAgeMs ? (entry.rows as Rows) : null;
  },

  setCached(kind: CachedKind, key: string, rows: unknown): void {
    entries.set(listCacheKey(kind, key), { rows, fetchedAt: Date.now() });
  },

  invalidate(kind: CachedKind): void {
    for (const key of entries.keys()) {
      if (key.startsWith(listCacheKey(kind, ""))) entries.delete(key);
    }
  },

  clearAll: (): void => entries.clear(),
};
