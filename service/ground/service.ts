/** What every part of the account service is given: its clock, its settings, its accounts. */
import type { Helpers } from "./http/helpers.ts";
import type { SqlWorkers } from "./http/sql-workers.ts";
import type { Directory } from "./identity/directory.ts";
import type { Account, Clock } from "./store/account.ts";
import type { Secrets } from "./store/secrets.ts";
import type { Sizes, Use } from "./store/sizes.ts";
import type { Updates } from "./updates.ts";
import type { Workers } from "./workers/workers.ts";

export interface CleanupResult {
  /** What the user has to know of it; null when all is gone. */
  message: string | null;
  /** What it takes to try again, sealed; null when there is nothing to try. */
  retryData: Uint8Array | null;
}

export interface Service {
  readonly now: Clock;
  readonly env: Record<string, string | undefined>;
  readonly dataDir: string;
  readonly ownComputer: boolean;
  readonly publicUrl: string;
  readonly directory: Directory;
  readonly secrets: Secrets;
  readonly sizes: Sizes;
  /** What helpers are passed they do themselves. */
  readonly helpers?: Helpers;
  /** Other processes for what many ask for at once: one's own computer does without. */
  readonly sqlWorkers?: SqlWorkers;
  readonly updates?: Updates;
  /** Does what may take long or never end, in processes that can be ended. */
  readonly workers: Workers;
  account(id: string, use?: Use): Account;
  /** Makes the file of a new account. */
  createAccountFile(id: string): void;
  /** Takes away what lies at others for an account that is about to be closed, as far as they answer soon. */
  cleanUpOutside(account: Account): Promise<CleanupResult>;
  /** Ends what works in the account without a session, such as assistants. */
  signOutOthers(userId: string): Promise<void>;
  /** Deletes the file of an account that the directory has let go; when it can't, the next start does. */
  removeAccount(id: string): void;
  /** `caller` is the address that it came from, where it came over a port. */
  fetch(request: Request, caller?: string): Promise<Response>;
  /** Starts the jobs that are due in an account, for whoever waits for them there. */
  startJobs(account: Account): Promise<void>;
  /** Starts those of all accounts. After an update of the program, this takes as long as opening them all. */
  startAllJobs(): Promise<void>;
  /** When they were last looked for; the service begins without. */
  readonly lastTick: Date | undefined;
  /** Starts them, and resolves when none is under way. */
  tick(): Promise<void>;
  /** Sends what would otherwise wait for the next start, as far as that takes no longer than the milliseconds given. */
  sendLastMessages(patience: number): Promise<void>;
  /** Begins no further job; resolves when those under way are done. */
  finishJobs(): Promise<void>;
  /** They have files of accounts open, which are whole only when all have closed them. */
  endWorkers(): Promise<void>;
  close(): void;
}
