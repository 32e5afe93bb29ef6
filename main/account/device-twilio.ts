/**
 * The Twilio account whose token is stored only on this computer, encrypted. Sending texts doesn't use it, because the
 * account service has a login of its own.
 */
import { randomUUID } from "node:crypto";
import type { TwilioStatus } from "../../bridge/contract/phone.ts";
import type { TwilioNumber } from "../../domain/api/phone.ts";
import type { Credentials } from "../../shell/shell.ts";
import { getSetting, setSetting } from "../store/settings.ts";
import { cloudDb } from "./cloud-db.ts";
import { loadSessionToken, resolveUserId } from "./session.ts";

const TWILIO_CLOUD_SETTING_KEYS = [
  "twilio_account_sid",
  "twilio_from_number",
  "twilio_account_type",
  "twilio_account_friendly_name",
  "twilio_number_country",
  "twilio_last_check_at",
  "twilio_last_error",
  "twilio_last_poll_at",
] as const;
type Key = (typeof TWILIO_CLOUD_SETTING_KEYS)[number];

const NO_CREDENTIAL_STORE =
  "This computer's secure credential store (Windows Credential Manager / macOS Keychain / a Linux keyring) is not available, so the password could not be saved safely. Nothing was stored.";
const TIMEOUT_MS = 20_000;

const tokenKey = (userId: string) => `twilio_auth_token_enc:${userId}`;

export async function getTwilioStatus(credentials: Credentials): Promise<TwilioStatus> {
  const isSignedIn = loadSessionToken() !== null;
  const settings = isSignedIn ? await cloudSettings() : new Map<Key, string>();
  const setting = (key: Key) => settings.get(key) || null;
  const type = setting("twilio_account_type");
  const accountType = type === "Full" || type === "Trial" || type === "Unknown" ? type : null;
  const fromNumber = isSignedIn ? ((await defaultNumber()) ?? setting("twilio_from_number")) : null;
  const token = isSignedIn ? await loadTwilioAuthToken(credentials) : null;
  const configured = Boolean(setting("twilio_account_sid") && token && fromNumber);
  return {
    configured,
    accountType,
    accountFriendlyName: setting("twilio_account_friendly_name"),
    fromNumber,
    numberCountry: setting("twilio_number_country"),
    canSend: configured && accountType === "Full",
    needsA2pWarning: setting("twilio_number_country") === "US",
    lastCheckedAt: setting("twilio_last_check_at"),
    lastError: setting("twilio_last_error"),
  };
}

/** Never throws errors of Twilio. The status contains them. */
export async function refreshTwilioStatus(credentials: Credentials): Promise<TwilioStatus> {
  const login = loadSessionToken() ? await loadTwilioCredentials(credentials) : null;
  if (!login) return getTwilioStatus(credentials);
  const now = new Date().toISOString();
  try {
    const account = await fetchAccount(login.accountSid, login.authToken);
    await setCloudSettings({
      twilio_account_type: account.type?.toLowerCase() === "trial" ? "Trial" : "Full",
      twilio_account_friendly_name: account.friendly_name ?? "",
      twilio_number_country: await countryOf(login),
      twilio_last_check_at: now,
      twilio_last_error: "",
    });
  } catch (error) {
    const { message } = error as Error;
    console.error("[twilio] status refresh failed:", message);
    await setCloudSettings({
      twilio_account_type: "Unknown",
      twilio_last_check_at: now,
      twilio_last_error: message,
    });
  }
  return getTwilioStatus(credentials);
}

export async function saveTwilioCredentials(
  credentials: Credentials,
  accountSid: string,
  authToken: string,
  fromNumber: string,
): Promise<TwilioStatus> {
  const userId = await resolveUserId();
  if (!credentials.available) throw new Error(NO_CREDENTIAL_STORE);
  const encrypted = Buffer.from(credentials.encrypt(authToken)).toString("base64");
  setSetting(tokenKey(userId), encrypted);
  await setCloudSettings({ twilio_account_sid: accountSid, twilio_from_number: fromNumber });
  return refreshTwilioStatus(credentials);
}

export async function verifyTwilioCredentials(accountSid: string, authToken: string) {
  try {
    const { friendly_name } = await fetchAccount(accountSid, authToken);
    return { ok: true, friendlyName: friendly_name ?? "" } as const;
  } catch (error) {
    return { ok: false, message: (error as Error).message } as const;
  }
}

export async function disconnectTwilio(credentials: Credentials): Promise<TwilioStatus> {
  const userId = await resolveUserId();
  setSetting(tokenKey(userId), null);
  const now = new Date().toISOString();
  const placeholders = TWILIO_CLOUD_SETTING_KEYS.map(() => "?").join(", ");
  await cloudDb.batch([
    {
      sql: `DELETE FROM settings WHERE user_id = ? AND key IN (${placeholders})`,
      args: [userId, ...TWILIO_CLOUD_SETTING_KEYS],
    },
    {
      sql: `UPDATE twilio_numbers SET is_default = 0, voice_default = 0, deleted_at = ?, updated_at = ?
            WHERE user_id = ? AND deleted_at IS NULL`,
      args: [now, now, userId],
    },
  ]);
  return getTwilioStatus(credentials);
}

async function loadTwilioAuthToken(credentials: Credentials): Promise<string | null> {
  const stored = getSetting(tokenKey(await resolveUserId()));
  if (!stored) return null;
  try {
    const bytes = Buffer.from(stored, "base64");
    if (credentials.available) return credentials.decrypt(bytes);
    // Older versions may have stored the token in plain text. Never send encrypted text to Twilio instead.
    const plain = bytes.toString();
    return /^[0-9a-f]{32}$/i.test(plain) ? plain : null;
  } catch {
    return null;
  }
}

interface Login {
  accountSid: string;
  authToken: string;
  fromNumber: string;
}

async function loadTwilioCredentials(credentials: Credentials): Promise<Login | null> {
  const authToken = await loadTwilioAuthToken(credentials);
  if (!authToken) return null;
  const settings = await cloudSettings();
  const accountSid = settings.get("twilio_account_sid");
  if (!accountSid) return null;
  const fromNumber = (await defaultNumber()) ?? settings.get("twilio_from_number") ?? "";
  return { accountSid, authToken, fromNumber };
}

async function defaultNumber(): Promise<string | null> {
  const [number] = await cloudDb.select<TwilioNumber>("twilio_numbers", {
    where: { is_default: 1 },
    limit: 1,
  });
  return number?.phone_number ?? null;
}

async function countryOf({ accountSid, authToken, fromNumber }: Login): Promise<string> {
  if (!fromNumber) return "";
  const path = `/v2/PhoneNumbers/${encodeURIComponent(fromNumber)}`;
  try {
    const number = await requestTwilio<{ country_code?: string }>(
      "lookups",
      path,
      accountSid,
      authToken,
    );
    return number.country_code ?? "";
  } catch (error) {
    console.warn("[twilio] number country lookup failed:", (error as Error).message);
    return "";
  }
}

const fetchAccount = (sid: string, token: string) =>
  requestTwilio<{ friendly_name?: string; type?: string }>(
    "api",
    `/2010-04-01/Accounts/${encodeURIComponent(sid)}.json`,
    sid,
    token,
  );

async function requestTwilio<Reply>(
  host: string,
  path: string,
  sid: string,
  token: string,
): Promise<Reply> {
  const base = process.env.TWILIO_URL ?? `https://${host}.twilio.com`;
  const response = await fetch(base + path, {
    headers: { authorization: `Basic ${Buffer.from(`${sid}:${token}`).toString("base64")}` },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  const reply = await response.json().catch(() => null);
  if (response.ok) return reply as Reply;
  throw new Error((reply as { message?: string } | null)?.message || `HTTP ${response.status}`);
}

async function cloudSettings(): Promise<Map<Key, string>> {
  const keys = TWILIO_CLOUD_SETTING_KEYS.map(() => "?").join(", ");
  const rows = await cloudDb.select<{ key: Key; value: string | null }>("settings", {
    columns: "key, value",
    whereRaw: { sql: `key IN (${keys})`, args: [...TWILIO_CLOUD_SETTING_KEYS] },
  });
  return new Map(rows.map(({ key, value }) => [key, value ?? ""]));
}

async function setCloudSettings(values: Partial<Record<Key, string>>): Promise<void> {
  const userId = await resolveUserId();
  const now = new Date().toISOString();
  await cloudDb.batch(
    Object.entries(values).map(([key, value]) => ({
      sql: `INSERT INTO settings (id, user_id, key, value, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?)
            ON CONFLICT (user_id, key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
      args: [randomUUID(), userId, key, value, now, now],
    })),
  );
}
