/**
 * The account service without its port: what a request or a tick of the clock does. `index.ts` puts it behind a
 * port; tests call `fetch` directly.
 */
import { existsSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { Hono } from "hono";
import type { App, Area } from "./area.ts";
import { areas } from "./areas.ts";
import { SNAPSHOT_END } from "./data/snapshot.ts";
import { refuse, replyToFailure } from "./http/refusal.ts";
import { type Directory, identityById, openDirectory } from "./identity/directory.ts";
import { sessionOf } from "./identity/sessions.ts";
import { type JobHandlers, nextDue, resumeJobs, runDueJobs } from "./jobs/jobs.ts";
import { type Account, type Clock, openAccount } from "./store/account.ts";
import type { TableAccess } from "./store/guard.ts";
import { openSecrets, type Secrets } from "./store/secrets.ts";

export interface ServiceOptions {
  dataDir: string;
  now?: Clock;
  /** Addresses and credentials of outside parties; each provider reads its own. */
  env?: Record<string, string | undefined>;
  /** Started by the program for the person at this computer: a new address counts as confirmed. */
  ownComputer?: boolean;
  /** The address under which others reach the service; links in mails begin with it. */
  publicUrl?: () => string;
}

export interface Service {
  readonly now: Clock;
  readonly env: Record<string, string | undefined>;
  readonly dataDir: string;
  readonly ownComputer: boolean;
  readonly publicUrl: string;
  readonly directory: Directory;
  readonly secrets: Secrets;
  /** The account's own file, made on first use. */
  account(id: string): Account;
  /** Deletes the file of an account that the directory has let go. */
  removeAccount(id: string): void;
  fetch(request: Request): Promise<Response>;
  /** Runs the jobs that are due. */
  tick(): Promise<void>;
  close(): void;
}

export function createService(options: ServiceOptions): Service {
  const { dataDir, now = () => new Date(), env = {}, ownComputer = false } = options;
  mkdirSync(join(dataDir, "accounts"), { recursive: true, mode: 0o700 });
  const secrets = openSecrets(dataDir);
  const directory = openDirectory(join(dataDir, "directory.db"), secrets.key("sessions"));
  const accounts = new Map<string, Account>();
  const schema = {
    steps: areas.flatMap((area) => area.steps ?? []),
    access: Object.assign({}, ...areas.map((area) => area.access)) as TableAccess,
  };
  const jobs = Object.assign({}, ...areas.map((area) => area.jobs)) as JobHandlers;

  const service: Service = {
    now,
    env,
    dataDir,
    ownComputer,
    get publicUrl() {
      return options.publicUrl?.() ?? "http://localhost";
    },
    directory,
    secrets,
    account(id) {
      const open = accounts.get(id);
      if (open) return open;
      const path = fileOf(id);
      if (!existsSync(path)) createFile(path, id);
      const account = openAccount(path, id, schema, now);
      accounts.set(id, account);
      resumeJobs(account, jobs);
      return account;
    },
    removeAccount(id) {
      accounts.get(id)?.close();
      accounts.delete(id);
      deleteDatabase(fileOf(id));
      directory.run("DELETE FROM removed_accounts WHERE id = ?", id);
    },
    fetch: async (request) => app.fetch(request),
    async tick() {
      for (const { id } of directory.all<{ id: string }>("SELECT id FROM identities")) {
        try {
          const account = service.account(id);
          const due = nextDue(account);
          if (due && due <= now().toISOString()) await runDueJobs(account, jobs);
        } catch (error) {
          // One account's trouble must not keep the others waiting.
          console.error(`[jobs] Account ${id}:`, error);
        }
      }
    },
    close() {
      for (const account of accounts.values()) account.close();
      directory.close();
    },
  };
  const fileOf = (id: string) => join(dataDir, "accounts", `${id}.db`);
  /** Under another name until it holds all that a new account starts with. */
  const createFile = (path: string, id: string) => {
    // Who still holds the id of a deleted account gets none.
    identityById(directory, id);
    deleteDatabase(`${path}.new`);
    const account = openAccount(`${path}.new`, id, schema, now);
    try {
      for (const area of areas) area.seed?.(account);
    } finally {
      account.close();
    }
    renameSync(`${path}.new`, path);
  };

  for (const { id } of directory.all<{ id: string }>("SELECT id FROM removed_accounts")) {
    service.removeAccount(id);
  }
  const app = createApp(service, areas);
  return service;
}

function deleteDatabase(path: string): void {
  for (const end of ["", "-wal", "-shm", SNAPSHOT_END]) rmSync(path + end, { force: true });
}

function createApp(service: Service, areas: Area[]): Hono {
  const app = new Hono();
  app.onError(replyToFailure);
  app.notFound((c) => replyToFailure(refuse("NOT_FOUND", `There is nothing at ${c.req.path}.`)));
  for (const area of areas) area.publicRoutes?.(app, service);

  const signedIn: App = new Hono();
  signedIn.use(async (c, next) => {
    const session = await sessionOf(service, c.req.header("authorization"));
    c.set("session", session);
    c.set("account", service.account(session.userId));
    await next();
  });
  for (const area of areas) area.routes?.(signedIn, service);
  app.route("/", signedIn);
  return app;
}
