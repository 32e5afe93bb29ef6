/** Caches the rows of lists, so that a page that opens again shows them while it loads fresh ones. */

/** The kinds of record whose changes reload lists (`withFreshLists` in `client.ts`). */
export const CACHED_KINDS = ["contacts", "companies", "deals", "tasks"] as const;
export type CachedKind = (typeof CACHED_KINDS)[number];

const LIST_CACHE_TTL_MS = 30_000;
/** For all lists together. Each search and sort order of a large list is cached separately, which would add up. */
const MAX_ROWS = 100_000;

interface Entry {
  rows: unknown;
  fetchedAt: number;
}

const entries = new Map<string, Entry>();
/** Open lists, and the number of changes so far, by kind. */
const listeners = new Map<CachedKind, Set<() => void>>();
const writes = new Map<CachedKind, number>();

const listCacheKey = (kind: CachedKind, key: string) => `${kind}::${key}`;

export const listCache = {
  /** Returns rows that aren't older than `maxAgeMs`, or null. The rows are shared, so don't modify them. */
  getCached<Rows>(kind: CachedKind, key: string, maxAgeMs = LIST_CACHE_TTL_MS): Rows | null {
    const entry = entries.get(listCacheKey(kind, key));
    return entry && Date.now() - entry.fetchedAt <= maxAgeMs ? (entry.rows as Rows) : null;
  },

  setCached(kind: CachedKind, key: string, rows: unknown): void {
    const cacheKey = listCacheKey(kind, key);
    entries.delete(cacheKey);
    entries.set(cacheKey, { rows, fetchedAt: Date.now() });
    let count = 0;
    for (const [name, entry] of [...entries].reverse()) {
      count += Array.isArray(entry.rows) ? entry.rows.length : 0;
      if (count > MAX_ROWS && name !== cacheKey) entries.delete(name);
    }
  },

  /** Loads and caches rows. Doesn't cache them if there was a change meanwhile, because they may lack it. */
  async fetch<Rows>(kind: CachedKind, key: string, load: () => Promise<Rows>): Promise<Rows> {
    const before = writes.get(kind);
    const rows = await load();
    if (writes.get(kind) === before) listCache.setCached(kind, key, rows);
    return rows;
  },

  /** Call after a change. Clears the cache of this kind, and reloads open lists. */
  invalidate(kind: CachedKind): void {
    writes.set(kind, (writes.get(kind) ?? 0) + 1);
    for (const key of entries.keys()) {
      if (key.startsWith(listCacheKey(kind, ""))) entries.delete(key);
    }
    for (const listener of listeners.get(kind) ?? []) listener();
  },

  /** Returns a function that removes the listener. */
  onInvalidate(kind: CachedKind, listener: () => void): () => void {
    const all = listeners.get(kind) ?? new Set();
    listeners.set(kind, all.add(listener));
    return () => all.delete(listener);
  },

  clearAll: (): void => entries.clear(),
};
