/** Copies all that the service keeps, also while it works: files that are being written can't simply be copied. */
import { chmodSync, cpSync, existsSync, mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { isAway } from "./ground/data-folder.ts";
import { FILES_END } from "./ground/files/store.ts";
import { copyDatabase } from "./ground/store/copies.ts";

export async function copyData(dataDir: string, target: string): Promise<void> {
  if (isAway(join(dataDir, "directory.db"))) {
    throw new Error(`There is no account service in ${dataDir}.`);
  }
  if (existsSync(target)) throw new Error(`There is something at ${target} already.`);
  mkdirSync(join(target, "accounts"), { recursive: true, mode: 0o700 });
  const copy = async (name: string) => {
    await copyDatabase(join(dataDir, name), join(target, name));
    chmodSync(join(target, name), 0o600);
  };
  const take = (name: string) => {
    if (existsSync(join(dataDir, name))) {
      cpSync(join(dataDir, name), join(target, name), { recursive: true });
    }
  };

  for (const name of ["secret.key", "port", "outbox"]) take(name);
  // First, so that each account in it has a file.
  await copy("directory.db");
  for (const name of readdirSync(join(dataDir, "accounts"))) {
    if (!name.endsWith(".db")) continue;
    await copy(join("accounts", name));
    take(join("accounts", name + FILES_END));
  }
}
