/**
 * On the user's own computer, only the free space of the disk limits an account. Files leave some of it for saving records.
 * The last of it is for the user alone, so nothing that comes in by itself is stored there, such as emails and forms.
 */
import { refuse } from "../refusal.ts";
import { freeBytes, KEPT_FREE_BYTES, MIN_FREE_BYTES } from "./disk.ts";
import type { Sizes } from "./sizes.ts";

export const ownComputerSizes: Sizes = {
  assertDisk() {},
  whyFull: ({ path }) => (freeBytes(path) < MIN_FREE_BYTES ? diskFull() : undefined),
  roomForFiles: async ({ path }) => freeBytes(path) - KEPT_FREE_BYTES,
  within(account, use) {
    const kept = use === "by itself" ? MIN_FREE_BYTES : KEPT_FREE_BYTES;
    return Object.create(account, {
      assertRoom: {
        value(bytes = 0) {
          if (freeBytes(account.path) - bytes < kept) throw diskFull();
        },
      },
    });
  },
};

const diskFull = () =>
  refuse("STORAGE_FULL", "The disk is nearly full. Free some space and try again.");
