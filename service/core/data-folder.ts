/** Prepares the folder that holds the data of the service. */
import {
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  statSync,
} from "node:fs";
import { join } from "node:path";

/** The service's own files. Closing a folder also protects the files in it. */
const OWN_FILES = /^(accounts|outbox|lock|lock-holder|port|secret\.key|directory\.db(-wal|-shm)?)$/;

/**
 * Creates the folder if needed, and denies access to other users of the computer, because a copied or older folder
 * may be open to them. Throws if the list of accounts is missing, before a new one would take its place.
 */
export function prepareFolder(dataDir: string): { accounts: string; directory: string } {
  const accounts = join(dataDir, "accounts");
  const directory = join(dataDir, "directory.db");
  if (isMissingOrEmpty(directory) && existsSync(accounts) && readdirSync(accounts).length > 0) {
    throw new Error(
      `The list of accounts is missing: ${directory}. Nothing was created in its place. Put the file back and start again.`,
    );
  }
  mkdirSync(accounts, { recursive: true, mode: 0o700 });
  // SQLite would create the file so that everybody can read it.
  closeSync(openSync(directory, "a", 0o600));
  for (const name of readdirSync(dataDir).filter((name) => OWN_FILES.test(name))) {
    const path = join(dataDir, name);
    const isFolder = statSync(path).isDirectory();
    chmodSync(path, isFolder ? 0o700 : 0o600);
  }
  return { accounts, directory };
}

/** True if the file is missing or empty. A database that was used is never empty. */
export function isMissingOrEmpty(path: string): boolean {
  return (statSync(path, { throwIfNoEntry: false })?.size ?? 0) === 0;
}
