/**
 * On a shared service no account takes the room of all others. One that has reached its size, and every one on a disk that is
 * nearly full, is read, exported and deleted from as ever, but what would make it larger is refused. What customers do, such
 * as paying, signing and opting out, is little, and always taken.
 */
import { statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { isDiskFull } from "../../../domain/storage-faults.ts";
import { type Refusal, refuse } from "../refusal.ts";
import type { Account } from "./account.ts";
import { freeBytes } from "./disk.ts";
import type { Db } from "./sqlite.ts";

export interface Sizes {
  /** Refuses where there is no room for a new account. */
  assertDisk(folder: string): void;
  /** Why nothing more goes into the account, if that is so. */
  whyFull(account: Account): Refusal | undefined;
  /** The account as its user may use it. */
  within(account: Account): Account;
}

const GIGABYTE = 1024 ** 3;
/** In gigabytes. A shop with all its mail of ten years has less. */
const USUAL = 20;
/** What the service itself needs to go on. */
const FLOOR = 100 * 1024 ** 2;
const DISK_FULL =
  "The disk of your Halvery service is nearly full. Nothing was saved. Turn to whoever runs it.";

export const NO_LIMITS: Sizes = {
  assertDisk() {},
  whyFull: () => undefined,
  within: (account) => account,
};

type Env = Record<string, string | undefined>;

const gigabytes = ({ HALVERY_ACCOUNT_GB }: Env): number => Number(HALVERY_ACCOUNT_GB) || USUAL;

/** The largest account as a backup, which names every field and writes files out in letters. */
export const largestBackup = (env: Env): number => 2 * gigabytes(env) * GIGABYTE;

/** For a connection that writes what clients send, without asking for room. */
export const mostPages = (env: Env): number => Math.ceil((gigabytes(env) * GIGABYTE) / PAGE);

/** `HALVERY_ACCOUNT_GB` sets another size. */
export function accountSizes(env: Env): Sizes {
  const most = gigabytes(env);

  function whyFull(account: Account): Refusal | undefined {
    if (freeBytes(account.path) < FLOOR) return refuse("STORAGE_FULL", DISK_FULL);
    if (pagesIn(account) * PAGE + filesOf(account.path) < most * GIGABYTE) return undefined;
    return refuse(
      "ACCOUNT_FULL",
      `Your account has reached its size of ${most} GB. Nothing was saved. Delete files that you no longer need, or turn to whoever runs your Halvery service.`,
    );
  }

  return {
    assertDisk(folder) {
      if (freeBytes(join(folder, "new")) < FLOOR) throw refuse("STORAGE_FULL", DISK_FULL);
    },
    whyFull,
    within(account) {
      const assertRoom = () => {
        const refusal = whyFull(account);
        if (refusal) throw refusal;
      };
      return Object.create(account, {
        assertRoom: { value: assertRoom },
        write: {
          value: <T>(body: Parameters<typeof account.write<T>>[0]) =>
            withoutFilling(account, () =>
              account.write((tx) => {
                const before = pagesIn(tx);
                const result = body(tx);
                if (pagesIn(tx) > before) assertRoom();
                return result;
              }),
            ),
        },
      });
    },
  };
}

/** One large restore could else take all that is free before it is undone. What is written stands on the disk twice at first. */
function withoutFilling<T>(account: Account, write: () => T): T {
  const { raw } = account.connection;
  const free = Math.max(0, freeBytes(account.path) - FLOOR);
  const { page_count } = raw.prepare("PRAGMA page_count").get() as { page_count: number };
  raw.exec(`PRAGMA max_page_count = ${page_count + Math.floor(free / PAGE / 2)}`);
  try {
    return write();
  } catch (error) {
    if (isDiskFull(error)) throw refuse("STORAGE_FULL", DISK_FULL);
    throw error;
  } finally {
    if (raw.isOpen) raw.exec(`PRAGMA max_page_count = ${MOST_PAGES}`);
  }
}

/** SQLite's own limit. */
const MOST_PAGES = 4_294_967_294;

/** SQLite's own, which no account changes. */
const PAGE = 4096;

/** Those in use: what was deleted leaves free ones in the file. */
function pagesIn(db: Pick<Db, "get">): number {
  const { n } = db.get<{ n: number }>(
    "SELECT page_count - freelist_count AS n FROM pragma_page_count, pragma_freelist_count",
  ) as { n: number };
  return n;
}

interface Counted {
  bytes: number;
  at: number;
}

/** What lies beside each database, by its path. */
const counted = new Map<string, Counted>();
const FRESH = 60_000;

/** They are counted again now and then, and nobody waits for it. */
function filesOf(path: string): number {
  const known = counted.get(path);
  if (!known || performance.now() - known.at > FRESH) {
    counted.set(path, { bytes: known?.bytes ?? 0, at: performance.now() });
    countFiles(path).catch((error) => console.error("[service]", error));
  }
  return known?.bytes ?? 0;
}

async function countFiles(path: string): Promise<void> {
  const folder = `${path}-files`;
  const names = await readdir(folder).catch(() => []);
  let bytes = 0;
  for (const name of names) {
    const { size = 0 } = (await stat(join(folder, name)).catch(() => undefined)) ?? {};
    bytes += size;
  }
  counted.set(path, { bytes, at: performance.now() });
}

/** A file was put beside the database: many may come before they are counted again. */
export function noteFile(path: string, file: string): void {
  const known = counted.get(path);
  if (known) known.bytes += statSync(file).size;
}
