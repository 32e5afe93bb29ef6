/**
 * The one session of this computer: the token that the account service gave out at sign-in. It lies encrypted beside
 * crm.db; where the system keeps no credentials, it lives only as long as the program.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Credentials } from "../../shell/shell.ts";
import { configuredService } from "./service-process.ts";

const SESSION_TOKEN_ENC_FILE = "session-v2.enc";
/** Written by older versions, in plain text; read once and replaced. */
const SESSION_TOKEN_FILE = "session-v2.tok";
/** Outlives the session: the service's word that somebody has signed in here before. */
const KNOWN_COMPUTER_FILE = "known-computer.enc";

class NoSessionError extends Error {
  override readonly name = "NoSessionError";
  readonly code = "NO_SESSION";
  constructor(message = "No active session — cannot resolve current user") {
    super(message);
  }
}

interface Place {
  folder: string;
  credentials: Credentials;
}

let place: Place | undefined;
/** Undefined until a file was read; null when there is known to be no session. */
let cached: string | null | undefined;
let user: { token: string; id: string } | undefined;
const sessionAtStart = new AsyncLocalStorage<{ token: string | null }>();

/** Called once at start, when the shell is ready. */
export function openSession(folder: string, credentials: Credentials): void {
  place = { folder, credentials };
  cached = undefined;
}

/** All that comes of it belongs to whoever is signed in now, also when somebody else signs in meanwhile. */
export function inThisSession<T>(run: () => T): T {
  return sessionAtStart.run({ token: loadSessionToken() }, run);
}

function isSecureStoreAvailable(): boolean {
  return place?.credentials.available ?? false;
}

export function saveSessionToken(token: string): void {
  cached = token;
  const own = sessionAtStart.getStore();
  if (own) own.token = token;
  if (!place || !isSecureStoreAvailable()) {
    console.warn("[auth] secure credential store unavailable — session kept in memory only");
    return;
  }
  try {
    writeEncrypted(place, SESSION_TOKEN_ENC_FILE, `${token}\n${thisService()}`);
    remove(SESSION_TOKEN_FILE);
  } catch (error) {
    console.error("[auth] failed to persist session token:", error);
  }
}

/** No other service may see the token, when a computer is pointed to another one. */
const thisService = () => URL.parse(configuredService() ?? "")?.origin ?? "own";

function writeEncrypted({ folder, credentials }: Place, name: string, text: string): void {
  const file = join(folder, name);
  rmSync(`${file}.new`, { force: true });
  writeFileSync(`${file}.new`, credentials.encrypt(text), { mode: 0o600 });
  renameSync(`${file}.new`, file);
}

export function loadSessionToken(): string | null {
  const own = sessionAtStart.getStore();
  return own ? own.token : storedToken();
}

function storedToken(): string | null {
  if (cached !== undefined || !place) return cached ?? null;
  try {
    const encrypted = join(place.folder, SESSION_TOKEN_ENC_FILE);
    if (existsSync(encrypted) && isSecureStoreAvailable()) {
      const [token, service] = place.credentials.decrypt(readFileSync(encrypted)).split("\n");
      // Older versions didn't write whose it is.
      cached = (service || thisService()) === thisService() ? token?.trim() || null : null;
      return cached;
    }
    const plain = join(place.folder, SESSION_TOKEN_FILE);
    if (!existsSync(plain)) return null;
    const token = readFileSync(plain, "utf8").trim() || null;
    if (token && isSecureStoreAvailable()) saveSessionToken(token);
    cached = token;
    return token;
  } catch {
    // The user signs in again; a key store that was locked may open meanwhile.
    return null;
  }
}

/** A late reply to a former session doesn't end the one that began since. */
export function endSession(token: string): void {
  if (storedToken() === token) clearSessionToken();
}

export function clearSessionToken(): void {
  cached = null;
  const own = sessionAtStart.getStore();
  if (own) own.token = null;
  remove(SESSION_TOKEN_FILE);
  remove(SESSION_TOKEN_ENC_FILE);
}

/** Without it, a sign-in is only slowed down sooner: nothing here may keep anybody from it. */
export function saveKnownComputer(proof: string): void {
  if (!place?.credentials.available) return;
  try {
    writeEncrypted(place, KNOWN_COMPUTER_FILE, proof);
  } catch (error) {
    console.warn("[auth] could not remember this computer:", error);
  }
}

export function loadKnownComputer(): string | undefined {
  if (!place?.credentials.available) return undefined;
  try {
    return place.credentials.decrypt(readFileSync(join(place.folder, KNOWN_COMPUTER_FILE)));
  } catch {
    return undefined;
  }
}

function remove(name: string): void {
  if (!place) return;
  try {
    rmSync(join(place.folder, name), { force: true });
  } catch (error) {
    console.error(`[auth] could not delete ${name}:`, error);
  }
}

/** The signed-in user's id. The service checks the token at every request; here it is only read. */
export async function resolveUserId(): Promise<string> {
  const token = loadSessionToken();
  if (!token) throw new NoSessionError();
  if (user?.token === token) return user.id;
  const claims = decodeJwtPayload(token);
  const id = claims?.userId ?? claims?.sub;
  if (typeof id !== "string" || id === "") throw new NoSessionError("JWT missing user_id claim");
  user = { token, id };
  return id;
}

function decodeJwtPayload(token: string): { userId?: unknown; sub?: unknown } | null {
  const parts = token.split(".");
  if (parts.length !== 3) return null;
  try {
    return JSON.parse(Buffer.from(parts[1] ?? "", "base64url").toString());
  } catch {
    return null;
  }
}
