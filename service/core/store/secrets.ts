/**
 * Encrypts the secrets that databases hold. The key is a file beside the databases, so a copied database alone gives nothing
 * away.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  hkdfSync,
  randomBytes,
} from "node:crypto";
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export interface Secrets {
  /** Encrypts a text. Only `open` with the same owner, such as an account's id, can read it. */
  seal(text: string, owner: string): Uint8Array;
  /** Decrypts a text. Throws if it was encrypted with another key. */
  open(sealed: Uint8Array, owner: string): string;
  /** Hashes a short code together with the key, because anybody could find the code of a plain hash by trying all. */
  hash(text: string): string;
  /** Returns a separate key for each purpose. */
  key(purpose: string): Uint8Array;
}

const IV = 12;
const TAG = 16;

export function openSecrets(dataDir: string): Secrets {
  const master = readMasterKey(join(dataDir, "secret.key"));
  const key = (purpose: string) => Buffer.from(hkdfSync("sha256", master, "", purpose, 32));
  const sealing = key("seal");
  const hashing = key("hash");

  return {
    key,
    seal(text, owner) {
      const iv = randomBytes(IV);
      const cipher = createCipheriv("aes-256-gcm", sealing, iv).setAAD(Buffer.from(owner));
      const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), sealed]);
    },
    open(sealed, owner) {
      const decipher = createDecipheriv("aes-256-gcm", sealing, sealed.subarray(0, IV), {
        authTagLength: TAG,
      })
        .setAAD(Buffer.from(owner))
        .setAuthTag(sealed.subarray(IV, IV + TAG));
      return decipher.update(sealed.subarray(IV + TAG), undefined, "utf8") + decipher.final("utf8");
    },
    hash: (text) => createHmac("sha256", hashing).update(text).digest("base64url"),
  };
}

/** Hashes a random text that is long enough to be safe without the key. */
export function hashToken(token: string): string {
  return createHash("sha256").update(token).digest("base64url");
}

function readMasterKey(path: string): Buffer {
  if (!existsSync(path)) {
    writeFileSync(`${path}.new`, randomBytes(32), { mode: 0o600, flush: true });
    renameSync(`${path}.new`, path);
  }
  return readFileSync(path);
}
