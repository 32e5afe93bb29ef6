/** The account service without its port. Tests call `fetch` directly. */
import { join } from "node:path";
import { Hono, type HonoRequest } from "hono";
import { recordFailures } from "./admin/failures.ts";
import { recordFigures, recordTrouble } from "./admin/figures.ts";
import { areas } from "./areas.ts";
import { openAccounts } from "./core/accounts.ts";
import type { App, Area } from "./core/area.ts";
import { cleanUpOutside, cleanupRetries } from "./core/clean-up-outside.ts";
import { prepareFolder } from "./core/data-folder.ts";
import { openAccountsInPath } from "./core/guests/private-links.ts";
import { replyToFailure } from "./core/http/failure.ts";
import { isHeavy, startHelpers } from "./core/http/helpers.ts";
import { addRememberedSeconds, replyToRepeated } from "./core/http/repeated-requests.ts";
import { SQL_PATH } from "./core/http/sql-proxy.ts";
import { startSqlWorkers } from "./core/http/sql-workers.ts";
import { identityById, openDirectory } from "./core/identity/directory.ts";
import { assertSessionExists, sessionOf } from "./core/identity/sessions.ts";
import { refuse } from "./core/refusal.ts";
import type { Service } from "./core/service.ts";
import type { Clock } from "./core/store/account.ts";
import { deleteDrafts } from "./core/store/copies.ts";
import { openInTurn } from "./core/store/opened.ts";
import { ownComputerSizes } from "./core/store/own-computer-sizes.ts";
import { openSecrets } from "./core/store/secrets.ts";
import { accountSizes, type Use } from "./core/store/sizes.ts";
import { waitUntilFree } from "./core/store/wait-until-free.ts";
import { startUpdates } from "./core/updates.ts";
import { startWorkers } from "./core/workers/workers.ts";
import type { workerFunctions } from "./worker-functions.ts";

/**
 * Bytes. On the user's own computer, smaller accounts are updated at once, because another process would take longer to
 * start.
 */
const MAX_QUICK_UPDATE_BYTES = 500 * 1024 ** 2;
const HELPER_WAIT_MS = 10 * 60_000;
const WORKER_FUNCTIONS = join(import.meta.dirname, "worker-functions.ts");

export interface ServiceOptions {
  dataDir: string;
  now?: Clock;
  /** Addresses and credentials of providers, such as Twilio. */
  env?: Record<string, string | undefined>;
  /** The program has started the service for the user of this computer. Email addresses need no confirmation. */
  ownComputer?: boolean;
  /** A process that helps the main one (`http/helpers.ts`). */
  isHelper?: boolean;
  /** The address at which other computers reach the service. Links in emails begin with it. */
  publicUrl?: () => string;
}

export function createService(options: ServiceOptions): Service {
  const { dataDir, now = () => new Date(), env = {}, ownComputer = false } = options;
  const places = prepareFolder(dataDir);
  if (!options.isHelper) deleteDrafts(places.accounts);
  const secrets = openSecrets(dataDir);
  const directory = openDirectory(places.directory, secrets.key("sessions"));
  const sizes = ownComputer ? ownComputerSizes : accountSizes(env);
  const accounts = openAccounts({
    folder: places.accounts,
    directory,
    areas,
    watch: { worked: recordFigures, failed: recordTrouble },
    now,
    sizes,
    ownComputer,
    assertExists: (id) => identityById(directory, id),
    assertUpdated: (id) => service.updates?.assertFinished(id),
    // A helper works for one account at a time, so nobody else is kept waiting.
    ...(options.isHelper && { maxOpen: 1, patience: HELPER_WAIT_MS }),
  });

  let lastTick: Date | undefined;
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
    sizes,
    ...(!options.isHelper && { helpers: startHelpers({ dataDir, ownComputer, now }) }),
    ...(!options.isHelper && {
      updates: startUpdates(accounts.steps, ownComputer ? MAX_QUICK_UPDATE_BYTES : 0),
    }),
    ...(!ownComputer && !options.isHelper && { sqlWorkers: startSqlWorkers() }),
    workers: startWorkers<typeof workerFunctions>(WORKER_FUNCTIONS),
    account: accounts.get,
    createAccountFile(id) {
      service.sizes.assertDisk(places.accounts);
      accounts.create(id);
    },
    cleanUpOutside: (account) => cleanUpOutside(areas, service, account),
    async signOutOthers(userId) {
      const account = service.account(userId);
      for (const area of areas) await area.signOut?.(service, account);
    },
    removeAccount(id) {
      try {
        accounts.remove(id);
        directory.run("DELETE FROM removed_accounts WHERE id = ?", id);
      } catch (error) {
        console.error(`[service] Account ${id} is closed, but its file is still there:`, error);
      }
    },
    fetch: async (request, caller) => app.fetch(request, { caller }),
    get lastTick() {
      return lastTick;
    },
    startJobs: ({ id }) => accounts.rounds.startOf(service, id),
    async startAllJobs() {
      lastTick = now();
      const ids = directory.all<{ id: string }>("SELECT id FROM identities");
      await accounts.rounds.startAll(
        service,
        ids.map(({ id }) => id),
      );
      void continueCleanUp();
    },
    async tick() {
      await service.startAllJobs();
      await accounts.idle();
      await continueCleanUp();
    },
    sendLastMessages: (patience) => accounts.sendLastMessages(service, patience),
    finishJobs: accounts.finishJobs,
    async endWorkers() {
      const { sqlWorkers, helpers, updates, workers } = service;
      const all = [sqlWorkers, helpers, updates, workers];
      await Promise.all(all.map((workers) => workers?.close()));
    },
    close() {
      service.endWorkers();
      accounts.close();
      directory.close();
    },
  };

  for (const { id } of directory.all<{ id: string }>("SELECT id FROM removed_accounts")) {
    service.removeAccount(id);
  }
  const continueCleanUp = cleanupRetries(areas, service);
  const app = new Hono();
  // The main process records the failures of its helpers.
  if (!options.isHelper) app.use(recordFailures(service));
  serveAreas(app, service, areas);
  return service;
}

/** Even a full account accepts requests to sign out, close it, pay and opt out. Desktops only set marks by SQL. */
const SMALL_REQUESTS = /^\/(logout|me\/|sms-optouts|email-suppressions|internal\/)|\/payments$/;

function useOf({ method, path }: HonoRequest): Use {
  if (method === "DELETE") return "deleting";
  return SMALL_REQUESTS.test(path) ? "small" : "usual";
}

function serveAreas(app: Hono, service: Service, areas: Area[]): void {
  app.onError(replyToFailure);
  // Older desktops recognise by these first words that the service is older than they are, so don't change them.
  app.notFound((c) => replyToFailure(refuse("NOT_FOUND", `There is nothing at ${c.req.path}.`)));
  app.use("/", addRememberedSeconds);
  app.use(async (c, next) => {
    await openAccountsInPath(service, c.req.path);
    await next();
  });
  for (const area of areas) area.publicRoutes?.(app, service);

  const signedIn: App = new Hono();
  signedIn.use(async (c, next) => {
    const session = await sessionOf(service, c.req.header("authorization"));
    const account = service.account(session.userId, useOf(c.req));
    c.set("session", session);
    c.set("assertSignedIn", () => assertSessionExists(service, session));
    c.set("account", account);
    const { helpers } = service;
    if (helpers && isHeavy(c.req.raw)) {
      const passed = await helpers.pass(account, c.req.raw);
      if (passed instanceof Response) return passed;
      c.req.raw = passed;
    }
    const mayWrite = c.req.method !== "GET" && c.req.path !== SQL_PATH;
    const untilFree = async () => {
      await openInTurn(account, service.updates);
      // Users can sign out even if their records can't be opened.
      if (mayWrite && account.isOpen) await waitUntilFree(account);
    };
    c.set("untilFree", untilFree);
    await untilFree();
    await next();
  });
  replyToRepeated(signedIn, service);
  for (const area of areas) area.routes?.(signedIn, service);
  app.route("/", signedIn);
}
