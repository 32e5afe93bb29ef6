/** Everything that the areas of the service need: clock, settings, accounts, workers. */
import type { Helpers } from "./http/helpers.ts";
import type { SqlWorkers } from "./http/sql-workers.ts";
import type { Directory } from "./identity/directory.ts";
import type { Account, Clock } from "./store/account.ts";
import type { Secrets } from "./store/secrets.ts";
import type { Sizes, Use } from "./store/sizes.ts";
import type { Updates } from "./updates.ts";
import type { Workers } from "./workers/workers.ts";

export interface CleanupResult {
  /** Tells the user what is left at providers. Null if nothing is. */
  message: string | null;
  /** Encrypted data for another try. Null if there is nothing to try. */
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
  /** Processes for heavy requests. Undefined within a helper, which does the work itself. */
  readonly helpers?: Helpers;
  /** Processes for the SQL of clients. Undefined on the user's own computer. */
  readonly sqlWorkers?: SqlWorkers;
  readonly updates?: Updates;
  /** Runs functions that may take long or never end, in processes that can be killed. */
  readonly workers: Workers;
  account(id: string, use?: Use): Account;
  createAccountFile(id: string): void;
  /** Removes what the account has set up at providers, as far as they reply soon. */
  cleanUpOutside(account: Account): Promise<CleanupResult>;
  /** Ends access without a session, such as that of assistants. */
  signOutOthers(userId: string): Promise<void>;
  /** Deletes the file of an account that the directory no longer lists. If that fails, the next start tries again. */
  removeAccount(id: string): void;
  /** `caller` is the client's address, if the request came over a port. */
  fetch(request: Request, caller?: string): Promise<Response>;
  /** Starts the due jobs of an account, for a request that waits for them. */
  startJobs(account: Account): Promise<void>;
  /** Starts the due jobs of all accounts. After an update, this opens every account once. */
  startAllJobs(): Promise<void>;
  /** When due jobs were last started. Undefined before the first time. */
  readonly lastTick: Date | undefined;
  /** Starts due jobs, and resolves when none is running. */
  tick(): Promise<void>;
  /** Sends messages that would otherwise wait for the next start, for at most `timeoutMs` milliseconds. */
  sendLastMessages(timeoutMs: number): Promise<void>;
  /** Starts no more jobs. Resolves when the running ones are done. */
  finishJobs(): Promise<void>;
  /**
   * Ends all worker processes. They keep account files open, which are complete only when every process has closed
   * them.
   */
  endWorkers(): Promise<void>;
  close(): void;
}
