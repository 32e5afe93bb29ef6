/**
 * Limits the size of accounts, so that on a shared service no account uses up the disk of all others. When an account has reached
 * its size, or the disk is nearly full, people can still read, export and delete, but nothing that makes the account larger is
 * saved. Payments, opt-outs, jobs and deleting have to go on, so they may use a little more.
 */
import { join } from "node:path";
import { isDiskFull } from "../../../domain/storage-faults.ts";
import { type Refusal, refuse } from "../refusal.ts";
import type { Account } from "./account.ts";
import { freeBytes, MIN_FREE_BYTES } from "./disk.ts";
import { filesOf } from "./files-size.ts";
import { PAGE_BYTES, pagesAfter, pagesOf, writeWithin } from "./pages.ts";

export interface Sizes {
  /** Refuses a new account if the disk is nearly full. */
  assertDisk(folder: string): void;
  /** Returns the reason if the account can't grow. */
  whyFull(account: Account): Refusal | undefined;
  /** Returns the bytes of files that the user may still add. */
  roomForFiles(account: Account): Promise<number>;
  /** Returns the account with a limit to its size. A full one may still grow by the `EXTRA_BYTES` bytes for this use. */
  within(account: Account, use: Use): Account;
}

export type Use = keyof typeof EXTRA_BYTES;

const MEGABYTE = 1024 ** 2;
const GIGABYTE = 1024 ** 3;
/** A shop with all its email of ten years needs less. */
const USUAL_GIGABYTES = 20;
/**
 * Bytes in all by which a full account may still grow. "by itself" is for jobs and guests. It has a limit too, because a workflow
 * may write a long note for each of thousands of contacts.
 */
const EXTRA_BYTES = {
  usual: 0,
  small: 5 * MEGABYTE,
  "by itself": 5 * MEGABYTE,
  deleting: 15 * MEGABYTE,
};
/** Accounts never use these last bytes of the disk, so that people can always sign in. */
const KEPT_FOR_SIGN_IN = 25 * MEGABYTE;
const DISK_FULL =
  "The disk of your Halvery service is nearly full. Nothing was saved. Turn to whoever runs it.";

type Env = Record<string, string | undefined>;

const gigabytes = ({ HALVERY_ACCOUNT_GB }: Env): number =>
  Number(HALVERY_ACCOUNT_GB) || USUAL_GIGABYTES;

/** Bytes of the largest backup. A backup is larger than its account, because it names every field and holds files as text. */
export const largestBackup = (env: Env): number => 2 * gigabytes(env) * GIGABYTE;

/** Bytes by which the account may grow. */
interface Room {
  inAccount: number;
  onDisk: number;
}

/** The setting `HALVERY_ACCOUNT_GB` changes the largest size. */
export function accountSizes(env: Env): Sizes {
  const most = gigabytes(env);
  /** The size that each account had when the disk was first found nearly full, by its path. */
  const formerSizes = new Map<string, number>();

  function roomIn(account: Account, use: Use): Room {
    const spared = EXTRA_BYTES[use];
    const { file, unused } = pagesOf(account);
    const size = (file - unused) * PAGE_BYTES + filesOf(account.path).bytes;
    const inAccount = most * GIGABYTE + spared - size;
    return { inAccount, onDisk: roomOnDisk(account.path, size, spared) };
  }

  function roomOnDisk(path: string, size: number, spared: number): number {
    const free = freeBytes(path);
    if (free >= MIN_FREE_BYTES) {
      formerSizes.delete(path);
      return free - MIN_FREE_BYTES + spared;
    }
    const former = formerSizes.get(path) ?? size;
    formerSizes.set(path, former);
    // Space that was freed since then may be used again.
    return Math.min(former + spared - size, free - KEPT_FOR_SIGN_IN);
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
      if (freeBytes(join(folder, "new")) < MIN_FREE_BYTES) throw diskFull();
    },
    whyFull: (account) => whyFull(roomIn(account, "usual")),
    async roomForFiles(account) {
      await filesOf(account.path).firstCount;
      const { inAccount, onDisk } = roomIn(account, "usual");
      return Math.min(inAccount, onDisk);
    },
    within(account, use) {
      // Half of the free space, because new pages are first in the journal and in the database.
      const maxPages = ({ inAccount, onDisk }: Room) =>
        pagesAfter(account, Math.min(inAccount, onDisk / 2));
      return Object.create(account, {
        assertRoom: {
          value(bytes?: number) {
            const refusal = whyFull(roomIn(account, use), bytes);
            if (refusal) throw use === "by itself" ? errorForJobs(refusal) : refusal;
          },
        },
        maxPages: { get: () => maxPages(roomIn(account, use)) },
        write: {
          value<T>(body: Parameters<typeof account.write<T>>[0]) {
            const room = roomIn(account, use);
            try {
              return writeWithin(account, maxPages(room), body);
            } catch (error) {
              // Jobs get the plain error, like that of `errorForJobs`.
              if (!isDiskFull(error) || use === "by itself") throw error;
              throw room.inAccount < room.onDisk ? accountFull() : diskFull();
            }
          },
        },
      });
    },
  };
}

const diskFull = () => refuse("STORAGE_FULL", DISK_FULL);

/**
 * Returns the error that a full disk causes. Jobs wait for room then, but a refusal would tell them that their work can never be
 * done.
 */
export const errorForJobs = ({ message }: Refusal): Error =>
  Object.assign(new Error(message), { code: "ENOSPC" });
