/** What an area of the service brings: its tables, its routes, its jobs. `areas.ts` lists them all. */
import type { Hono } from "hono";
import type { Session } from "./identity/sessions.ts";
import type { Listeners } from "./jobs/events.ts";
import type { JobHandlers } from "./jobs/jobs.ts";
import type { Service } from "./service.ts";
import type { Account } from "./store/account.ts";
import type { Migration } from "./store/migrations.ts";
import type { Tables } from "./store/tables.ts";

/** Routes of signed-in requests find the account and the session in `c.var`. */
export type App = Hono<{
  Variables: {
    account: Account;
    session: Session;
    assertSignedIn: () => void;
    /** Waits while another process writes in the account, such as an import. Requests that only read don't wait. */
    untilFree: () => Promise<void>;
  };
}>;

export interface AccountCleanup {
  /** Takes it away; fails while somebody can't be reached. Answers what only the user can do there. */
  run(service: Service, account: Account): Promise<string | null>;
  /** The tables by which it knows what is there, with the login. */
  needs: string[];
  /** How the user can do it without Halvery; empty where there is nothing. */
  byHand(account: Account): string;
}

export interface Area {
  migrations?: Migration[];
  /** What becomes of each table that the steps make. */
  tables?: Tables;
  /** Routes for a signed-in account. */
  routes?: (app: App, service: Service) => void;
  /** Routes that anyone may call: sign-in, public pages. */
  publicRoutes?: (app: Hono, service: Service) => void;
  /** Work for later (`jobs/jobs.ts`), by names that never change. */
  jobs?: JobHandlers;
  /** What it does on events (`jobs/events.ts`), by names that never change. */
  listeners?: Listeners;
  /** What it has put at others goes before an account is closed (`clean-up-outside.ts`). */
  onAccountClose?: AccountCleanup;
  /** Ends what works in the account without a session, when its user signs everybody else out. */
  signOut?: (service: Service, account: Account) => Promise<void>;
  /** What a new account starts with. */
  seed?: (account: Account) => void;
}
