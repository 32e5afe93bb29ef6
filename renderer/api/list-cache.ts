/** The rows that the lists fetched last, so that a page opened again shows them while it asks for fresh ones. */

/** Those whose writes make lists ask again (`withFreshLists` in `client.ts`). */
export const CACHED_KINDS = ["contacts", "companies", "deals", "tasks"] as const;
export type CachedKind = (typeof CACHED_KINDS)[number];

const LIST_CACHE_TTL_MS = 30_000;
/** Of all lists together: each search and each order of a large list is kept whole, and would add up. */
const MOST_ROWS = 100_000;

interface Entry {
  rows: unknown;
  fetchedAt: number;
}

const entries = new Map<string, Entry>();
/** Lists that are open, and how often their kind was written. */
const listeners = new Map<CachedKind, Set<() => void>>();
const writes = new Map<CachedKind, number>();

const listCacheKey = (kind: CachedKind, key: string) => `${kind}::${key}`;

export const listCache = {
  /** Rows no older than `maxAgeMs`, or null. They are shared: readers replace them, and change none. */
  getCached<Rows>(kind: CachedKind, key: string, maxAgeMs = LIST_CACHE_TTL_MS): Rows | null {
    const entry = entries.get(listCacheKey(kind, key));
    return entry && Date.now() - entry.fetchedAt <= maxAgeMs ? (entry.rows as Rows) : null;
  },

  setCached(kind: CachedKind, key: string, rows: unknown): void {
    const own = listCacheKey(kind, key);
    entries.delete(own);
    entries.set(own, { rows, fetchedAt: Date.now() });
    let count = 0;
    for (const [name, entry] of [...entries].reverse()) {
      count += Array.isArray(entry.rows) ? entry.rows.length : 0;
      if (count > MOST_ROWS && name !== own) entries.delete(name);
    }
  },

  /** Asks for rows and keeps them, unless something was written since: they may lack it. */
  async fetch<Rows>(kind: CachedKind, key: string, ask: () => Promise<Rows>): Promise<Rows> {
    const before = writes.get(kind);
    const rows = await ask();
    if (writes.get(kind) === before) listCache.setCached(kind, key, rows);
    return rows;
  },

  /** After a write: rows kept are no longer used, and lists on the screen ask again. */
  invalidate(kind: CachedKind): void {
    writes.set(kind, (writes.get(kind) ?? 0) + 1);
    for (const key of entries.keys()) {
      if (key.startsWith(listCacheKey(kind, ""))) entries.delete(key);
    }
    for (const tell of listeners.get(kind) ?? []) tell();
  },

  /** Answers how to stop listening. */
  onInvalidate(kind: CachedKind, listener: () => void): () => void {
    const all = listeners.get(kind) ?? new Set();
    listeners.set(kind, all.add(listener));
    return () => all.delete(listener);
  },

  clearAll: (): void => entries.clear(),
};
