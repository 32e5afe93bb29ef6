/**
 * On the user's own computer, only the free space of the disk limits an account. Photos and other files leave some of it
 * for saving records, and so does all that comes in by itself, such as emails and forms.
 */
import { refuse } from "../refusal.ts";
import type { Account } from "./account.ts";
import { freeBytes, KEPT_FREE_BYTES, MIN_FREE_BYTES } from "./disk.ts";
import { pagesAfter, writeWithin } from "./pages.ts";
import { errorForJobs, type Sizes } from "./sizes.ts";

/** Only the user's records may use these last bytes of the disk. */
const KEPT_FOR_USER = MIN_FREE_BYTES / 2;

export const ownComputerSizes: Sizes = {
  assertDisk() {},
  whyFull: ({ path }) => (freeBytes(path) < MIN_FREE_BYTES ? diskFull() : undefined),
  roomForFiles: async ({ path }) => freeBytes(path) - KEPT_FREE_BYTES,
  within(account, use) {
    const { path } = account;
    const isJob = use === "by itself";
    // Voicemails and pictures of customers come in as long as emails do.
    const keptForRecords = isJob ? MIN_FREE_BYTES : KEPT_FREE_BYTES;
    const limits: Partial<Account> = {
      assertRoom(bytes = 0, isSent = false) {
        const kept = isSent ? KEPT_FOR_USER : keptForRecords;
        if (freeBytes(path) >= kept + bytes) return;
        throw isJob ? errorForJobs(diskFull()) : diskFull();
      },
      ...(isJob && {
        write(body) {
          // New pages are first in the journal and in the database.
          const room = (freeBytes(path) - KEPT_FOR_USER) / 2;
          return writeWithin(account, pagesAfter(account, room), body);
        },
      }),
    };
    return Object.assign(Object.create(account), limits);
  },
};

// Also true if gigabytes are free, but a backup needs more.
const diskFull = () =>
  refuse(
    "STORAGE_FULL",
    "The disk of this computer has too little space left. Free some, and try again.",
  );
