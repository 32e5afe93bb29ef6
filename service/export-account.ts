/**
 * Writes the backup of one account to a file. It reads a temporary copy, so that it also works on a copy of all
 * accounts without starting a service there. That service would send everything that is due a second time.
 */
import { createWriteStream, existsSync, mkdirSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { join, resolve } from "node:path";
import { pipeline } from "node:stream/promises";
import { isMissingOrEmpty } from "./core/data-folder.ts";
import { FILES_END } from "./core/files/store.ts";
import { identityByEmail } from "./core/identity/directory.ts";
import { copyDatabase } from "./core/store/copies.ts";
import { createService } from "./create-service.ts";
import { backupStream } from "./data/backup.ts";

export async function exportAccount(dataDir: string, email: string, target: string): Promise<void> {
  const from = resolve(dataDir);
  if (isMissingOrEmpty(join(from, "directory.db")))
    throw new Error(`There is no account service in ${from}.`);
  if (existsSync(target)) throw new Error(`There is something at ${target} already.`);
  const draft = resolve(`${target}.unfinished`);
  rmSync(draft, { recursive: true, force: true });
  try {
    mkdirSync(join(draft, "accounts"), { recursive: true, mode: 0o700 });
    await copyDatabase(join(from, "directory.db"), join(draft, "directory.db"));
    const service = createService({ dataDir: draft, isHelper: true });
    try {
      const identity = identityByEmail(service.directory, email.trim().toLowerCase());
      if (!identity) throw new Error(`Nobody has signed up with ${email}.`);
      const account = join("accounts", `${identity.id}.db`);
      await copyDatabase(join(from, account), join(draft, account));
      // The files are only read, so a link is enough.
      symlinkSync(join(from, account) + FILES_END, join(draft, account) + FILES_END, "junction");
      const backup = join(draft, "backup.json");
      const file = createWriteStream(backup, { mode: 0o600 });
      await pipeline(backupStream(service, service.account(identity.id)), file);
      renameSync(backup, target);
    } finally {
      await service.endWorkers();
      service.close();
    }
  } finally {
    rmSync(draft, { recursive: true, force: true });
  }
}
