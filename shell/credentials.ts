/** Encrypts secrets with a key from the system's key store. */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import type { Credentials } from "./shell.ts";

/** `testKey` replaces the key store in tests. */
export async function openCredentials(testKey: string | undefined): Promise<Credentials> {
  const key = testKey ? createHash("sha256").update(testKey).digest() : await storedKey();
  return key ? credentialsWith(key) : NO_KEY_STORE;
}

const NO_KEY_STORE: Credentials = {
  available: false,
  encrypt: refuse,
  decrypt: refuse,
};

function refuse(): never {
  throw new Error("This computer has no key store.");
}

async function storedKey(): Promise<Buffer | null> {
  try {
    const { AsyncEntry } = await import("@napi-rs/keyring");
    // The library's default may be a store that is empty after a restart.
    const options = { linux: { store: "secret-service" as const } };
    const entry = new AsyncEntry("Halvery", "encryption key", options);
    const stored = await entry.getPassword();
    if (stored) return Buffer.from(stored, "base64");
    const key = randomBytes(32);
    await entry.setPassword(key.toString("base64"));
    return key;
  } catch {
    return null;
  }
}

/** The result has 12 bytes of nonce, 16 bytes of authentication tag, and then the text. */
function credentialsWith(key: Buffer): Credentials {
  return {
    available: true,
    encrypt(text) {
      const nonce = randomBytes(12);
      const cipher = createCipheriv("aes-256-gcm", key, nonce);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    decrypt(bytes) {
      const decipher = createDecipheriv("aes-256-gcm", key, bytes.subarray(0, 12));
      decipher.setAuthTag(bytes.subarray(12, 28));
      return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString();
    },
  };
}
