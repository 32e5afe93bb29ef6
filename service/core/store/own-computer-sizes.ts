/**
 * On the user's own computer, only the free space of the disk limits an account. Files leave some of it for saving records, and
 * so does all that comes in by itself, such as emails and forms.
 */
import { type Refusal, refuse } from "../refusal.ts";
import type { Account } from "./account.ts";
import { freeBytes, inMegabytes, KEPT_FREE_BYTES, MIN_FREE_BYTES } from "./disk.ts";
import { pagesAfter, writeWithin } from "./pages.ts";
import { errorForJobs, type Sizes } from "./sizes.ts";

const NO_ROOM = `Nothing was saved, because the last ${inMegabytes(KEPT_FREE_BYTES)} of this computer's disk are kept for your records. Free some space and try again.`;
/** Jobs and guests never use these last bytes of the disk, so that the user can always save records. */
const KEPT_FOR_USER = MIN_FREE_BYTES / 2;

export const ownComputerSizes: Sizes = {
  assertDisk() {},
  whyFull: (account) => whyFull(account, MIN_FREE_BYTES),
  roomForFiles: async ({ path }) => freeBytes(path) - KEPT_FREE_BYTES,
  within: (account, use) =>
    Object.assign(
      Object.create(account),
      use === "by itself" ? limitsOfJobs(account) : limitsOfUser(account),
    ),
};

const limitsOfUser = (account: Account): Pick<Account, "assertRoom"> => ({
  assertRoom(bytes = 0) {
    if (freeBytes(account.path) < KEPT_FREE_BYTES + bytes) throw refuse("STORAGE_FULL", NO_ROOM);
  },
});

const limitsOfJobs = (account: Account): Pick<Account, "assertRoom" | "write"> => ({
  assertRoom(bytes = 0) {
    const full = whyFull(account, MIN_FREE_BYTES + bytes);
    if (full) throw errorForJobs(full);
  },
  write(body) {
    const room = freeBytes(account.path) - KEPT_FOR_USER;
    // New pages are first in the journal and in the database.
    return writeWithin(account, pagesAfter(account, room / 2), body);
  },
});

const whyFull = ({ path }: Account, needed: number): Refusal | undefined =>
  freeBytes(path) < needed
    ? refuse("STORAGE_FULL", "The disk of this computer is nearly full. Free some space on it.")
    : undefined;
