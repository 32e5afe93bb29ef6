/** Encrypts with a key that lies in the key store of the system. */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import type { Credentials } from "./shell.ts";

/** `testKey` stands in for the system's store. */
export async function openCredentials(testKey: string | undefined): Promise<Credentials> {
  const key = testKey ? createHash("sha256").update(testKey).digest() : await storedKey();
  return key ? credentialsWith(key) : NOT_THERE;
}

const NOT_THERE: Credentials = {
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
    // Without this the library falls back to a store that forgets at the next start of the computer.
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

/** The bytes: 12 of the nonce, 16 of the proof, then the text. */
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
