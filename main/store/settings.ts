/** Reads and writes the settings of this computer: preferences, flags of migrations, and encrypted credentials. */
import { getDb } from "./db.ts";

export function getSetting(key: string): string | null {
  const row = getDb().prepare("SELECT value FROM settings WHERE key = ?").get(key);
  return (row?.value as string | null | undefined) ?? null;
}

export function setSetting(key: string, value: string | null): void {
  getDb()
    .prepare("INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)")
    .run(key, value == null ? null : String(value));
}

export function openSettings(): Record<string, string | null> {
  const rows = getDb().prepare("SELECT key, value FROM settings").all();
  return Object.fromEntries(
    rows
      .filter((row) => !isSecretSettingKey(row.key))
      .map((row) => [row.key, row.value as string | null]),
  );
}

const SECRET_SETTING_KEYS = ["email_credentials", "twilio_auth_token_enc"];
const SECRET_SETTING_PATTERN =
  /password|passwd|secret|token|credential|api[_-]?key|private[_-]?key|session|_enc(?:[:_]|$)|encrypted/i;

/** The page can't read these settings. True also for invalid keys. */
export function isSecretSettingKey(key: unknown): boolean {
  if (typeof key !== "string" || key === "") return true;
  const lowerKey = key.toLowerCase();
  return (
    SECRET_SETTING_KEYS.some(
      (secret) => lowerKey === secret || lowerKey.startsWith(`${secret}:`),
    ) || SECRET_SETTING_PATTERN.test(key)
  );
}

export function notificationsEnabled(): boolean {
  try {
    return getSetting("notifications_enabled") !== "0";
  } catch {
    return true;
  }
}
