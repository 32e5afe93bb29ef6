/**
 * Runs the account service as a process. The program starts it on the user's computer; `npm run service` starts it for
 * the desktops of a company. Both start it again when it crashes.
 *
 *   npm run service -- staff maya@shop.test        gives somebody access to the staff console
 *   npm run service -- staff maya@shop.test off
 *   npm run service -- copy FOLDER                 copies all data, even while the service runs
 *   npm run service -- export maya@shop.test FILE  writes the backup of one account
 *
 * Settings, all optional:
 *
 *   HALVERY_SERVICE_DATA                      the folder of all accounts
 *   HALVERY_SERVICE_HOST, _PORT               the address to listen on. Default: only this computer, any free port
 *   HALVERY_PUBLIC_URL                        the address for links in emails. Default: host and port. The service
 *                                             refuses requests to other names, except for those of this computer.
 *                                             With https, Twilio delivers new texts to this address
 *   HALVERY_SIGN_UP                           who may sign up: addresses and domains, such as
 *                                             "shop.test, joel@gmail.test". Default: everybody
 *   HALVERY_SMTP_URL, HALVERY_MAIL_FROM       the server and sender of the service's own emails. The default sender is
 *                                             the address that signs in to the server
 *   HALVERY_ACCOUNT_GB                        the maximum size of an account with its files. Default: 20
 *   GOOGLE_CLIENT_ID, GOOGLE_CLIENT_SECRET    allow signing in with Google, and connecting its calendars
 *   MICROSOFT_CLIENT_ID                       allows connecting mailboxes and calendars at Microsoft
 */
import { homedir, hostname } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { isDamaged, isDiskFull, isReadOnly } from "../domain/storage-faults.ts";
import { copyData } from "./copy-data.ts";
import { assertOwnHost, proxyWarning } from "./core/http/caller.ts";
import { replyToFailure } from "./core/http/failure.ts";
import { AS_HELPER, OWN_COMPUTER } from "./core/http/helpers.ts";
import { limitPerCaller, onePerEventLoopRound } from "./core/http/limit-per-caller.ts";
import { startHttpServer } from "./core/http-server.ts";
import { changeStaff, dropTwoFactor } from "./core/identity/commands.ts";
import { isOurToken } from "./core/identity/sessions.ts";
import { watchClock } from "./core/jobs/clock-check.ts";
import { lockFolder } from "./core/lock.ts";
import { createService } from "./create-service.ts";
import { exportAccount } from "./export-account.ts";
import { startHelper } from "./helper.ts";

const COMMANDS = `  npm run service
  npm run service -- staff ADDRESS [off]
  npm run service -- two-factor ADDRESS off
  npm run service -- copy FOLDER
  npm run service -- export ADDRESS FILE`;
const TICK_MS = 1_000;
/** Time to send the last messages when the program ends, because it may not start again before the next morning. */
const LAST_MESSAGES_MS = 5_000;
/** Time for running requests and jobs to finish when the service ends. */
const LAST_WORK_MS = 2_000;

/** Without those that were left empty: an empty host would be every address of this computer. */
const env = Object.fromEntries(Object.entries(process.env).filter(([, value]) => value));
const dataDir = env.HALVERY_SERVICE_DATA ?? join(homedir(), ".halvery-service");
const [command, subject, change] = process.argv.slice(2);

await runCommand().catch(exitWithError);

async function runCommand(): Promise<void> {
  if (!command) return startService();
  if (command === AS_HELPER && subject) return startHelper(subject, change === OWN_COMPUTER);
  if (command === "staff" && subject && (change ?? "off") === "off") {
    console.log(changeStaff(dataDir, subject, change !== "off"));
  } else if (command === "two-factor" && subject && change === "off") {
    console.log(dropTwoFactor(dataDir, subject));
  } else if (command === "copy" && subject && !change) {
    const damaged = await copyData(dataDir, subject);
    // The command fails, so that scripts don't delete older copies in which these files may be whole.
    if (damaged.length > 0) {
      throw new Error(
        `The copy is in ${subject}, but these files are damaged, and so are their copies:\n${damaged.join("\n")}`,
      );
    }
    console.log(`${subject} holds all that was in ${dataDir}.`);
  } else if (command === "export" && subject && change) {
    await exportAccount(dataDir, subject, change);
    console.log(`${change} holds the records of ${subject}.`);
  } else {
    const typed = process.argv.slice(2).join(" ");
    throw new Error(`Nothing is called "${typed}". There are:\n${COMMANDS}`);
  }
}

async function startService(): Promise<void> {
  const isWatched = env.HALVERY_SERVICE_CHILD || env.HALVERY_SERVICE_WATCHED;
  const parentPid = isWatched ? process.ppid : undefined;
  if (!lockFolder(dataDir, parentPid)) {
    throw new Error(`Another account service is using ${dataDir}.`);
  }
  const host = env.HALVERY_SERVICE_HOST ?? "127.0.0.1";
  // Tests can set the clock. This is the difference in milliseconds.
  let clockOffsetMs = 0;
  let publicUrl = env.HALVERY_PUBLIC_URL?.replace(/\/+$/, "");

  const service = createService({
    dataDir,
    env,
    now: () => new Date(Date.now() + clockOffsetMs),
    ownComputer: Boolean(env.HALVERY_SERVICE_CHILD),
    publicUrl: () => publicUrl ?? "",
  });

  const inTurn = limitPerCaller();
  const strangersOneByOne = onePerEventLoopRound();
  const watchProxy = proxyWarning(service.ownComputer ? "" : service.publicUrl);
  async function handle(request: Request, caller: string): Promise<Response> {
    try {
      assertOwnHost(request.headers.get("host"), service.publicUrl);
    } catch (error) {
      return replyToFailure(error);
    }
    if (env.HALVERY_TEST !== "1" || !request.url.endsWith("/test/clock")) {
      watchProxy(request, caller);
      const run = () => service.fetch(request, caller);
      if (service.ownComputer) return run();
      const isSignedIn = isOurToken(service, request.headers.get("authorization"));
      return inTurn(caller, isSignedIn ? run : () => strangersOneByOne(run)).catch(replyToFailure);
    }
    const { now } = (await request.json()) as { now: string };
    clockOffsetMs = Date.parse(now) - Date.now();
    await service.tick();
    return Response.json({ now: service.now() });
  }

  const port = Number(env.HALVERY_SERVICE_PORT ?? 0);
  const listening = await startHttpServer(handle, { dataDir, host, port });
  // The service listens on all addresses then, so it needs a name for links.
  const name = ["0.0.0.0", "::"].includes(host) ? hostname() : host;
  publicUrl ??= `http://${name}:${listening.port}`;
  if (env.HALVERY_SERVICE_CHILD) console.log(JSON.stringify({ port: listening.port }));
  else {
    console.log(
      `The account service is running. Point desktops to it: HV_WORKER_API_URL=${publicUrl}`,
    );
  }
  const isClockTrusted = watchClock();
  const startDueJobs = () => {
    if (isClockTrusted()) service.startAllJobs().catch((error) => console.error("[jobs]", error));
  };
  startDueJobs();
  const timer = setInterval(startDueJobs, TICK_MS);

  let isEnding = false;
  async function stop(): Promise<void> {
    if (isEnding) return;
    isEnding = true;
    clearInterval(timer);
    if (service.ownComputer) {
      await service
        .sendLastMessages(LAST_MESSAGES_MS)
        .catch((error) => console.error("[jobs]", error));
    }
    await Promise.race([
      Promise.all([listening.close(), service.finishJobs()]),
      pause(LAST_WORK_MS),
    ]);
    await service.endWorkers();
    service.close();
    process.exit(0);
  }
  // SIGHUP comes when the terminal is closed.
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"]) process.on(signal, stop);
  // The pipe closes when the program ends or crashes, and the service ends too.
  if (env.HALVERY_SERVICE_CHILD) process.stdin.on("end", stop).resume();
}

function exitWithError(error: Error): void {
  const reason = isDiskFull(error)
    ? "The disk is full. Free some space and start again."
    : isDamaged(error)
      ? `The list of accounts is damaged, and was left as it is. (${error.message})`
      : isReadOnly(error)
        ? `The folder with all records can't be written: ${dataDir}. (${error.message})`
        : error.message;
  console.error(`[service] ${reason}`);
  process.exit(1);
}
