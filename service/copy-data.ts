/** Copies all data even while the service runs. A plain copy of open databases would be damaged. */
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
} from "node:fs";
import { join } from "node:path";
import { isDamaged } from "../domain/storage-faults.ts";
import { isMissingOrEmpty } from "./core/data-folder.ts";
import { FILES_END } from "./core/files/store.ts";
import { copyDatabase } from "./core/store/copies.ts";

/** Returns the paths of damaged accounts, which are copied as they are. */
export async function copyData(dataDir: string, target: string): Promise<string[]> {
  if (isMissingOrEmpty(join(dataDir, "directory.db"))) {
    throw new Error(`There is no account service in ${dataDir}.`);
  }
  if (existsSync(target)) throw new Error(`There is something at ${target} already.`);
  const draft = `${target}.unfinished`;
  rmSync(draft, { recursive: true, force: true });
  try {
    mkdirSync(join(draft, "accounts"), { recursive: true, mode: 0o700 });
    const damaged = await copyAll(dataDir, draft);
    renameSync(draft, target);
    return damaged;
  } catch (error) {
    rmSync(draft, { recursive: true, force: true });
    throw error;
  }
}

async function copyAll(from: string, to: string): Promise<string[]> {
  for (const name of ["secret.key", "port", "outbox"]) copyFiles(join(from, name), join(to, name));
  // The directory is copied first, so that each account in the copy has its file.
  await copyDatabase(join(from, "directory.db"), join(to, "directory.db"));
  chmodSync(join(to, "directory.db"), 0o600);
  const damaged: string[] = [];
  for (const name of readdirSync(join(from, "accounts")).filter((name) => name.endsWith(".db"))) {
    const [account, copy] = [join(from, "accounts", name), join(to, "accounts", name)];
    // Files are copied twice, so that the copy has each one that its database names.
    copyFiles(account + FILES_END, copy + FILES_END);
    await copyDatabase(account, copy).catch((error) => {
      // The account was deleted meanwhile.
      if (!existsSync(account)) return;
      if (!isDamaged(error)) throw error;
      for (const end of ["", "-wal"]) copyFiles(account + end, copy + end);
      damaged.push(account);
    });
    copyFiles(account + FILES_END, copy + FILES_END);
    if (existsSync(copy)) chmodSync(copy, 0o600);
  }
  return damaged;
}

/** Copies a file, or the missing files of a folder. Ignores files that are deleted meanwhile. */
function copyFiles(from: string, to: string): void {
  try {
    if (statSync(from).isDirectory()) {
      mkdirSync(to, { recursive: true, mode: 0o700 });
      const existing = new Set(readdirSync(to));
      const names = readdirSync(from).filter((name) => !existing.has(name));
      for (const name of names) copyFiles(join(from, name), join(to, name));
    } else copyFileSync(from, to);
  } catch (error) {
    if (existsSync(from)) throw error;
  }
}
