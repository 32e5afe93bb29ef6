/** The folder of all accounts, as the service finds it. */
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

/** What lies in it. Whatever stands inside of a closed folder is closed with it. */
const OWN_FILES = /^(accounts|outbox|lock|lock-holder|port|secret\.key|directory\.db(-wal|-shm)?)$/;

/**
 * Makes it when there is none, and closes it to other users of the computer: it may have come from a copy, or from a
 * time before this. Throws when the list of accounts has gone missing, before anything is created in its place.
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
  // SQLite would let everybody read a file that it makes.
  closeSync(openSync(directory, "a", 0o600));
  for (const name of readdirSync(dataDir).filter((name) => OWN_FILES.test(name))) {
    const path = join(dataDir, name);
    const isFolder = statSync(path).isDirectory();
    chmodSync(path, isFolder ? 0o700 : 0o600);
  }
  return { accounts, directory };
}

/** Missing, or without anything in it, as a database never is once it has been used. */
export function isMissingOrEmpty(path: string): boolean {
  return (statSync(path, { throwIfNoEntry: false })?.size ?? 0) === 0;
}
