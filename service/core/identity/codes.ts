import { argon2, createHash, createHmac, randomInt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";

const STEP_SECONDS = 30;
/** Clocks differ, and typing takes time. */
const ALLOWED_CLOCK_STEPS = 1;
const BASE32 = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
/** Without characters that look alike. */
const RECOVERY_CHARACTERS = "ABCDEFGHJKMNPQRSTUVWXYZ23456789";

/** Returns the time step of a code, or null if the code isn't valid now. */
export function stepOfCode(secret: Uint8Array, code: string, now: Date): number | null {
  if (!/^\d{6}$/.test(code)) return null;
  const current = Math.floor(now.getTime() / 1000 / STEP_SECONDS);
  for (let step = current - ALLOWED_CLOCK_STEPS; step <= current + ALLOWED_CLOCK_STEPS; step++) {
    if (timingSafeEqual(Buffer.from(codeAt(secret, step)), Buffer.from(code))) return step;
  }
  return null;
}

export function codeAt(secret: Uint8Array, step: number): string {
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(step));
  const hash = createHmac("sha1", secret).update(counter).digest();
  const offset = (hash.at(-1) as number) & 0xf;
  return String((hash.readUInt32BE(offset) & 0x7fffffff) % 1_000_000).padStart(6, "0");
}

/** The link in the QR code for the authenticator app. */
export function authenticatorUri(secret: string, email: string): string {
  const query = new URLSearchParams({ secret, issuer: "Halvery" });
  return `otpauth://totp/${encodeURIComponent(`Halvery:${email}`)}?${query}`;
}

/** "7GK2-XQ9M" */
export function makeRecoveryCode(): string {
  const signs = Array.from(
    { length: 8 },
    () => RECOVERY_CHARACTERS[randomInt(RECOVERY_CHARACTERS.length)],
  );
  return `${signs.slice(0, 4).join("")}-${signs.slice(4).join("")}`;
}

/** Removes spaces and dashes, since people type codes in many ways. */
export function normalizeCode(typed: string): string {
  return typed.replace(/[\s-]/g, "").toUpperCase();
}

const derive = promisify(argon2);

/**
 * Hashes a recovery code. The hash is slow to compute because the codes are short. It doesn't use the service's
 * secret key, because recovery codes must still work when that key is lost.
 */
export async function hashRecoveryCode(userId: string, typed: string): Promise<string> {
  const hash = await derive("argon2id", {
    message: normalizeCode(typed),
    nonce: createHash("sha256").update(userId).digest(),
    parallelism: 1,
    tagLength: 32,
    memory: 19_456,
    passes: 2,
  });
  return `argon2id$${hash.toString("base64url")}`;
}

export function toBase32(bytes: Uint8Array): string {
  const bits = Array.from(bytes, (byte) => byte.toString(2).padStart(8, "0")).join("");
  return (bits.match(/.{1,5}/g) ?? [])
    .map((five) => BASE32[Number.parseInt(five.padEnd(5, "0"), 2)])
    .join("");
}
