/**
 * Removes what an account has set up at providers before the account is closed. Otherwise a receptionist, for
 * example, would go on answering calls at the user's expense, and the user could no longer stop her. The account
 * itself is closed at once. If a provider can't be reached, only the login and the rows that this cleanup needs are
 * kept, and it is tried again for a month.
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
  const pending = new Set(areas.flatMap(({ onAccountClose }) => onAccountClose ?? []));
  const messages: string[] = [];
  const all = [...pending].map(async (cleanup) => {
    try {
      const message = await cleanup.run(service, account);
      if (message) messages.push(message);
      pending.delete(cleanup);
    } catch (error) {
      console.warn("[service] Something is left at others:", (error as Error).message);
    }
  });
  await Promise.race([Promise.all(all), pause(TIMEOUT_MS, undefined, { ref: false })]);
  if (pending.size === 0) return { message: messages.join(" ") || null, retryData: null };
  try {
    return {
      message: [...messages, TRYING, ...manualSteps(pending, account)].join(" "),
      retryData: sealRetryData(service, account, pending),
    };
  } catch {
    // The account's file can't be read, so neither can the logins at the providers.
    return { message: messages.join(" ") || null, retryData: null };
  }
}

const TRYING =
  "Not everybody could be reached. Halvery tries again for a month, whenever it runs. If you won't start it again, do it yourself:";

const manualSteps = (pending: Set<AccountCleanup>, account: Account): string[] =>
  [...pending].map(({ byHand }) => byHand(account)).filter(Boolean);

function sealRetryData(
  { secrets }: Service,
  account: Account,
  pending: Set<AccountCleanup>,
): Uint8Array {
  const tables = [...pending].flatMap(({ needs }) => needs);
  const rows = tables.map((table) => [table, account.all(`SELECT * FROM ${table}`)]);
  return secrets.seal(serialize(rows).toString("base64"), account.id);
}

/** Returns a function that retries open cleanups once an hour. Call it often. It resolves when no retry is running. */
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

/** Puts the kept rows into a temporary account, runs the cleanup there, and deletes the account again. */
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
