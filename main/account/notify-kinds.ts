/**
 * The kinds of notifications that the account has switched off, such as "reminders". They are cached for five minutes.
 */
import type { NotificationPrefs } from "../../domain/api/settings.ts";
import { loadSessionToken } from "./session.ts";
import { type WorkerOptions, workerApi } from "./worker-api.ts";

interface NotifyPrefsCache {
  token: string | null;
  off: Set<string>;
  at: number;
}

const NOTIFY_PREFS_TTL_MS = 5 * 60_000;

let cache: NotifyPrefsCache | undefined;

/** Returns false until the settings were fetched. */
export function isNotifyKindOff(kind: string): boolean {
  return cache !== undefined && cache.token === loadSessionToken() && cache.off.has(kind);
}

/** Never rejects: after an error, tries again in five minutes. */
export async function refreshNotifyPrefs(): Promise<void> {
  const token = loadSessionToken();
  if (!token) {
    cache = undefined;
    return;
  }
  const ownCache = cache?.token === token ? cache : undefined;
  if (ownCache && Date.now() - ownCache.at < NOTIFY_PREFS_TTL_MS) return;
  await fetchNotifyKinds().catch(() => {
    if (ownCache) ownCache.at = Date.now();
  });
}

export function fetchNotifyKinds(): Promise<string[]> {
  return request({});
}

export function saveNotifyKinds(off: string[]): Promise<string[]> {
  return request({ method: "PUT", body: { off } });
}

async function request(options: WorkerOptions): Promise<string[]> {
  const token = loadSessionToken();
  const reply = await workerApi<Partial<NotificationPrefs> | null>("/push-devices/prefs", options);
  const off = reply?.off ?? [];
  cache = { token, off: new Set(off), at: Date.now() };
  return off;
}
