/**
 * The kinds of notification that the account has switched off, on every computer: "reminders", "texts", "emails",
 * "incoming_calls", … Kept for five minutes, since every notification asks.
 */
import type { NotificationPrefs } from "../../domain/api/settings.ts";
import { loadSessionToken } from "./session.ts";
import { workerApi } from "./worker-api.ts";

interface NotifyPrefsCache {
  token: string | null;
  off: Set<string>;
  at: number;
}

const NOTIFY_PREFS_TTL_MS = 5 * 60_000;

let cache: NotifyPrefsCache | undefined;

/** While nothing is known, every kind counts as on. */
export function isNotifyKindOff(kind: string): boolean {
  return cache !== undefined && cache.token === loadSessionToken() && cache.off.has(kind);
}

/** Never rejects: a service that can't be asked is asked again in five minutes. */
export async function refreshNotifyPrefs(): Promise<void> {
  const token = loadSessionToken();
  if (!token) {
    cache = undefined;
    return;
  }
  const own = cache?.token === token ? cache : undefined;
  if (own && Date.now() - own.at < NOTIFY_PREFS_TTL_MS) return;
  await fetchNotifyKinds().catch(() => {
    if (own) own.at = Date.now();
  });
}

export async function fetchNotifyKinds(): Promise<string[]> {
  return keep(await workerApi<Reply>("/push-devices/prefs"));
}

export async function saveNotifyKinds(off: string[]): Promise<string[]> {
  return keep(await workerApi<Reply>("/push-devices/prefs", { method: "PUT", body: { off } }));
}

type Reply = Partial<NotificationPrefs> | null;

function keep(reply: Reply): string[] {
  const off = reply?.off ?? [];
  cache = { token: loadSessionToken(), off: new Set(off), at: Date.now() };
  return off;
}
