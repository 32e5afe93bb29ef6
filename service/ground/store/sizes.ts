/**
 * On a shared service no account takes the room of all others. One that has reached its size, and every one on a disk that is
 * nearly full, is read, exported and deleted from as ever, but what would make it larger is refused. Only what has to go on
 * may do so by a little: payments, opt-outs, jobs, and deleting, because nobody could make room otherwise.
 */
import { statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { isDiskFull } from "../../../domain/storage-faults.ts";
import { type Refusal, refuse } from "../refusal.ts";
import { type Account, MOST_PAGES } from "./account.ts";
import { FLOOR, freeBytes } from "./disk.ts";
import type { Db } from "./sqlite.ts";

export interface Sizes {
  /** Refuses where there is no room for a new account. */
  assertDisk(folder: string): void;
  /** Why nothing more goes into the account, if that is so. */
  whyFull(account: Account): Refusal | undefined;
  /** The account with a limit to its size. A full one may still grow by what is spared for this use. */
  within(account: Account, use: Use): Account;
}

export type Use = keyof typeof SPARED;

const MEGABYTE = 1024 ** 2;
const GIGABYTE = 1024 ** 3;
/** In gigabytes. A shop with all its mail of ten years has less. */
const USUAL = 20;
/**
 * Bytes by which a full account may still grow in all. "by itself" is what jobs and guests write: a workflow may write a long note
 * for each of thousands of contacts.
 */
const SPARED = {
  usual: 0,
  small: 5 * MEGABYTE,
  "by itself": 5 * MEGABYTE,
  deleting: 15 * MEGABYTE,
};
/** What accounts leave for signing in, however many of them have used what is spared. */
const LAST = 25 * MEGABYTE;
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

/** Bytes by which the account may grow. */
interface Room {
  inAccount: number;
  onDisk: number;
}

/** `HALVERY_ACCOUNT_GB` sets another size. */
export function accountSizes(env: Env): Sizes {
  const most = gigabytes(env);
  /** The size that each account had when the disk was first found nearly full, by its path. */
  const formerSizes = new Map<string, number>();

  function roomIn(account: Account, use: Use): Room {
    const spared = SPARED[use];
    const { file, unused } = pagesOf(account);
    const size = (file - unused) * PAGE + filesOf(account.path);
    const inAccount = most * GIGABYTE + spared - size;
    return { inAccount, onDisk: roomOnDisk(account.path, size, spared) };
  }

  function roomOnDisk(path: string, size: number, spared: number): number {
    const free = freeBytes(path);
    if (free >= FLOOR) {
      formerSizes.delete(path);
      return free - FLOOR + spared;
    }
    const former = formerSizes.get(path) ?? size;
    formerSizes.set(path, former);
    // What was deleted since may be used again.
    return Math.min(former + spared - size, free - LAST);
  }

  const accountFull = () =>
    refuse(
      "ACCOUNT_FULL",
      `Your account has reached its size of ${most} GB. Nothing was saved. Delete files that you no longer need, or turn to whoever runs your Halvery service.`,
    );

  function whyFull({ inAccount, onDisk }: Room, bytes = 0): Refusal | undefined {
    if (onDisk <= bytes) return diskFull();
    return inAccount <= 0 ? accountFull() : undefined;
  }

  return {
    assertDisk(folder) {
      if (freeBytes(join(folder, "new")) < FLOOR) throw diskFull();
    },
    whyFull: (account) => whyFull(roomIn(account, "usual")),
    within(account, use) {
      const mostPages = (room: Room) => pagesOf(account).file + newPages(room);
      return Object.create(account, {
        assertRoom: {
          value(bytes?: number) {
            const refusal = whyFull(roomIn(account, use), bytes);
            if (refusal) throw refusal;
          },
        },
        mostPages: { get: () => mostPages(roomIn(account, use)) },
        write: {
          value<T>(body: Parameters<typeof account.write<T>>[0]) {
            const { raw } = account.connection;
            const room = roomIn(account, use);
            raw.exec(`PRAGMA max_page_count = ${mostPages(room)}`);
            try {
              return account.write(body);
            } catch (error) {
              // To a job, a refusal says that nothing was done outside.
              if (!isDiskFull(error) || use === "by itself") throw error;
              throw room.inAccount < room.onDisk ? accountFull() : diskFull();
            } finally {
              if (raw.isOpen) raw.exec(`PRAGMA max_page_count = ${MOST_PAGES}`);
            }
          },
        },
      });
    },
  };
}

const diskFull = () => refuse("STORAGE_FULL", DISK_FULL);

/** What is written stands on the disk twice at first. */
const newPages = ({ inAccount, onDisk }: Room): number =>
  Math.floor(Math.max(0, Math.min(inAccount, onDisk / 2)) / PAGE);

/** SQLite's own, which no account changes. */
const PAGE = 4096;

interface Pages {
  file: number;
  /** What was deleted leaves them, and what is written next takes them first. */
  unused: number;
}

const pagesOf = (db: Pick<Db, "get">): Pages =>
  db.get<Pages>(
    "SELECT page_count AS file, freelist_count AS unused FROM pragma_page_count, pragma_freelist_count",
  ) as Pages;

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
