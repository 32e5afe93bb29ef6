/** What an area of the service brings: its tables, its routes, its jobs. `areas.ts` lists them all. */
import type { Hono } from "hono";
import type { Session } from "./identity/sessions.ts";
import type { Listeners } from "./jobs/events.ts";
import type { JobHandlers } from "./jobs/jobs.ts";
import type { Service } from "./service.ts";
import type { Account } from "./store/account.ts";
import type { Migration } from "./store/migrations.ts";
import type { Tables } from "./store/tables.ts";

/** Routes for signed-in users find the account and the session in `c.var`. */
export type App = Hono<{
  Variables: {
    account: Account;
    session: Session;
    assertSignedIn: () => void;
    /** Waits while another process writes in the account, such as an import. Requests that only read don't need it. */
    untilFree: () => Promise<void>;
  };
}>;

export interface AccountCleanup {
  /**
   * Removes what the account has set up at a provider. Throws if the provider can't be reached. Returns what only the
   * user can do there.
   */
  run(service: Service, account: Account): Promise<string | null>;
  /** The tables that `run` reads, including the one with the login. */
  needs: string[];
  /** Tells the user how to do it without Halvery. Empty if there is nothing to do. */
  byHand(account: Account): string;
}

export interface Area {
  migrations?: Migration[];
  /** How each table behaves on deletes, exports and restores. */
  tables?: Tables;
  /** Routes for a signed-in account. */
  routes?: (app: App, service: Service) => void;
  /** Routes that need no sign-in, such as public pages. */
  publicRoutes?: (app: Hono, service: Service) => void;
  /** Handlers of jobs (`jobs/jobs.ts`). Their names are stored, so they never change. */
  jobs?: JobHandlers;
  /** Listeners to events (`jobs/events.ts`). Their names are stored, so they never change. */
  listeners?: Listeners;
  /** Removes what the area has set up at providers before an account is closed (`clean-up-outside.ts`). */
  onAccountClose?: AccountCleanup;
  /** Ends access without a session, such as that of assistants, when the user signs out everywhere else. */
  signOut?: (service: Service, account: Account) => Promise<void>;
  /** Writes the first records of a new account. */
  seed?: (account: Account) => void;
}
