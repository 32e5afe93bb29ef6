/** The mails of our own service that no mail server sends: files that only the user of this computer may read. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

/** A mail is written after the answer to who asked for it. */
const PATIENCE = 2000;

/** The path of the newest one to the address; undefined when there is none. */
export async function findOwnMail(
  serviceFolder: string,
  address: string,
): Promise<string | undefined> {
  const outbox = join(serviceFolder, "outbox");
  const isToThem = (name: string) =>
    toLine(readFileSync(join(outbox, name), "utf8")).includes(address.trim().toLowerCase());
  for (const giveUpAt = Date.now() + PATIENCE; ; await pause(100)) {
    const newest = mailsIn(outbox).findLast(isToThem);
    if (newest || Date.now() > giveUpAt) return newest && join(outbox, newest);
  }
}

/** By time, which their names begin with. */
function mailsIn(outbox: string): string[] {
  try {
    return readdirSync(outbox)
      .filter((name) => name.endsWith(".eml"))
      .sort();
  } catch {
    return [];
  }
}

const toLine = (mail: string) =>
  /^To: (.*)$/im
    .exec(mail)?.[1]
    ?.toLowerCase()
    .split(/[\s,<>]+/) ?? [];
