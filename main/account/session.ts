/** Stores the session token, encrypted. Without a credential store, it is only kept in memory. */
import { AsyncLocalStorage } from "node:async_hooks";
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Credentials } from "../../shell/shell.ts";
import { configuredService } from "./service-process.ts";

const SESSION_TOKEN_ENC_FILE = "session-v2.enc";
/** Plain text of older versions, which is read once and replaced. */
const SESSION_TOKEN_FILE = "session-v2.tok";
/** Proves that somebody has signed in here before. Stays after signing out. */
const KNOWN_COMPUTER_FILE = "known-computer.enc";

class NoSessionError extends Error {
  override readonly name = "NoSessionError";
  readonly code = "NO_SESSION";
  constructor(message = "No active session — cannot resolve current user") {
    super(message);
  }
}

interface SessionFolder {
  folder: string;
  credentials: Credentials;
}

let sessionFolder: SessionFolder | undefined;
/** Undefined until the file was read, null if there is no session. */
let cachedToken: string | null | undefined;
let user: { token: string; id: string } | undefined;
/** The session of a function that runs in `runInCurrentSession`. It changes only if the function itself signs in or out. */
const ownSession = new AsyncLocalStorage<{ token: string | null }>();

/** Call this once, before anything reads the session. */
export function setSessionFolder(folder: string, credentials: Credentials): void {
  sessionFolder = { folder, credentials };
  cachedToken = undefined;
}

/** Keeps the present session until the function has finished, even if another user signs in meanwhile. */
export function runInCurrentSession<T>(run: () => T): T {
  return ownSession.run({ token: loadSessionToken() }, run);
}

function isSecureStoreAvailable(): boolean {
  return sessionFolder?.credentials.available ?? false;
}

export function saveSessionToken(token: string): void {
  cachedToken = token;
  const current = ownSession.getStore();
  if (current) current.token = token;
  if (!sessionFolder || !isSecureStoreAvailable()) {
    console.warn("[auth] secure credential store unavailable — session kept in memory only");
    return;
  }
  try {
    writeEncrypted(sessionFolder, SESSION_TOKEN_ENC_FILE, `${token}\n${serviceOrigin()}`);
    remove(SESSION_TOKEN_FILE);
  } catch (error) {
    console.error("[auth] failed to persist session token:", error);
  }
}

/** The address is stored with the token, because no other service may get it. */
const serviceOrigin = () => URL.parse(configuredService() ?? "")?.origin ?? "own";

function writeEncrypted({ folder, credentials }: SessionFolder, name: string, text: string): void {
  const file = join(folder, name);
  rmSync(`${file}.new`, { force: true });
  writeFileSync(`${file}.new`, credentials.encrypt(text), { mode: 0o600 });
  renameSync(`${file}.new`, file);
}

export function loadSessionToken(): string | null {
  const current = ownSession.getStore();
  return current ? current.token : storedToken();
}

function storedToken(): string | null {
  if (cachedToken !== undefined || !sessionFolder) return cachedToken ?? null;
  try {
    const encrypted = join(sessionFolder.folder, SESSION_TOKEN_ENC_FILE);
    if (existsSync(encrypted) && isSecureStoreAvailable()) {
      const [token, service] = sessionFolder.credentials
        .decrypt(readFileSync(encrypted))
        .split("\n");
      // Older versions didn't store the service.
      cachedToken = (service || serviceOrigin()) === serviceOrigin() ? token?.trim() || null : null;
      return cachedToken;
    }
    const plain = join(sessionFolder.folder, SESSION_TOKEN_FILE);
    if (!existsSync(plain)) return null;
    const token = readFileSync(plain, "utf8").trim() || null;
    if (token && isSecureStoreAvailable()) saveSessionToken(token);
    cachedToken = token;
    return token;
  } catch {
    // Don't cache this, because a locked credential store may be unlocked later.
    return null;
  }
}

/** Keeps a newer session, because the reply that ends the old one may arrive late. */
export function endSession(token: string): void {
  if (storedToken() === token) clearSessionToken();
}

export function clearSessionToken(): void {
  cachedToken = null;
  const current = ownSession.getStore();
  if (current) current.token = null;
  remove(SESSION_TOKEN_FILE);
  remove(SESSION_TOKEN_ENC_FILE);
}

/**
 * Never throws, because signing in also works without the proof, only slower after strangers have guessed passwords.
 */
export function saveKnownComputer(proof: string): void {
  if (!sessionFolder?.credentials.available) return;
  try {
    writeEncrypted(sessionFolder, KNOWN_COMPUTER_FILE, proof);
  } catch (error) {
    console.warn("[auth] could not remember this computer:", error);
  }
}

export function loadKnownComputer(): string | undefined {
  if (!sessionFolder?.credentials.available) return undefined;
  try {
    return sessionFolder.credentials.decrypt(
      readFileSync(join(sessionFolder.folder, KNOWN_COMPUTER_FILE)),
    );
  } catch {
    return undefined;
  }
}

function remove(name: string): void {
  if (!sessionFolder) return;
  try {
    rmSync(join(sessionFolder.folder, name), { force: true });
  } catch (error) {
    console.error(`[auth] could not delete ${name}:`, error);
  }
}

/** Doesn't check the token, because the service does. */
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
