/**
 * What areas have put at outside parties is taken away there before an account is closed: a receptionist would else go on
 * answering, at the cost of somebody who can't stop her any more. The account goes at once all the same. Where somebody
 * couldn't be reached, only what is needed for that is kept, with the login there, and tried again for a month.
 */

import { setTimeout as pause } from "node:timers/promises";
import { deserialize, serialize } from "node:v8";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import type { AccountCleanup, Area } from "./area.ts";
import type { CleanupResult, Service } from "./service.ts";
import type { Account } from "./store/account.ts";
import type { Row, Value } from "./store/sqlite.ts";

const TIMEOUT_MS = 10_000;
const RETRY_EVERY_MS = HOUR_MS;
const RETRY_FOR_MS = 30 * DAY_MS;

export async function cleanUpOutside(
  areas: Area[],
  service: Service,
  account: Account,
): Promise<CleanupResult> {
  const open = new Set(areas.flatMap(({ onAccountClose: leave }) => leave ?? []));
  const ended: string[] = [];
  const all = [...open].map(async (one) => {
    try {
      const left = await one.run(service, account);
      if (left) ended.push(left);
      open.delete(one);
    } catch (error) {
      console.warn("[service] Something is left at others:", (error as Error).message);
    }
  });
  await Promise.race([Promise.all(all), pause(TIMEOUT_MS, undefined, { ref: false })]);
  if (open.size === 0) return { message: ended.join(" ") || null, retryData: null };
  try {
    return {
      message: [...ended, TRYING, ...manualSteps(open, account)].join(" "),
      retryData: sealRetryData(service, account, open),
    };
  } catch {
    // The file can't be read, and with it the logins.
    return { message: ended.join(" ") || null, retryData: null };
  }
}

const TRYING =
  "Not everybody could be reached. Halvery tries again for a month, whenever it runs. If you won't start it again, do it yourself:";

const manualSteps = (open: Set<AccountCleanup>, account: Account): string[] =>
  [...open].map(({ byHand }) => byHand(account)).filter(Boolean);

function sealRetryData(
  { secrets }: Service,
  account: Account,
  open: Set<AccountCleanup>,
): Uint8Array {
  const tables = [...open].flatMap(({ needs }) => needs);
  const rows = tables.map((table) => [table, account.all(`SELECT * FROM ${table}`)]);
  return secrets.seal(serialize(rows).toString("base64"), account.id);
}

/** To be called often. Resolves when nothing is under way. */
export function cleanupRetries(areas: Area[], service: Service): () => Promise<void> {
  let next = Number.NEGATIVE_INFINITY;
  let underWay = Promise.resolve();
  return () => {
    const now = service.now().getTime();
    if (now < next && next - now <= RETRY_EVERY_MS) return underWay;
    next = now + RETRY_EVERY_MS;
    underWay = underWay
      .then(() => retryAll(areas, service))
      .catch((error) => console.error("[service]", error));
    return underWay;
  };
}

async function retryAll(areas: Area[], service: Service): Promise<void> {
  const { directory, now } = service;
  for (const { id, since, kept } of directory.all<LeavingAccount>(
    "SELECT * FROM leaving_accounts",
  )) {
    const isLeft = await retry(areas, service, id, kept);
    if (isLeft && now().getTime() - Date.parse(since) < RETRY_FOR_MS) continue;
    directory.run("DELETE FROM leaving_accounts WHERE id = ?", id);
  }
}

interface LeavingAccount {
  id: string;
  since: string;
  kept: Uint8Array;
}

/** In an account that holds nothing else, and is gone again afterwards. */
async function retry(
  areas: Area[],
  service: Service,
  id: string,
  kept: Uint8Array,
): Promise<boolean> {
  const { directory, secrets } = service;
  directory.run("INSERT OR IGNORE INTO removed_accounts VALUES (?)", id);
  try {
    const tables: [string, Row[]][] = deserialize(Buffer.from(secrets.open(kept, id), "base64"));
    service.createAccountFile(id);
    const account = service.account(id);
    account.write((tx) => {
      for (const [table, rows] of tables) {
        for (const row of rows) {
          const names = Object.keys(row);
          const places = names.map(() => "?");
          const sql = `INSERT INTO ${table} (${names.join(", ")}) VALUES (${places.join(", ")})`;
          tx.run(sql, ...(Object.values(row) as Value[]));
        }
      }
    });
    return (await cleanUpOutside(areas, service, account)).retryData !== null;
  } catch (error) {
    console.error(`[service] What account ${id} has left at others:`, error);
    return true;
  } finally {
    service.removeAccount(id);
  }
}
