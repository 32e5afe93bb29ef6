/**
 * The databases of accounts in their folder. Each is opened only once it is there and up to date; what stands in the
 * way is told with what can be done, and nothing is ever created in its place.
 */
import { readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { isDamaged, isDiskFull } from "../../domain/storage-faults.ts";
import { isMissingOrEmpty } from "./data-folder.ts";
import { FILES_END } from "./files/store.ts";
import { type Refusal, refuse } from "./refusal.ts";
import { copiesOf, deleteOldCopies } from "./store/copies.ts";
import { type Migration, runMigrations } from "./store/migrations.ts";
import { type Connecting, type Connection, openSqlite } from "./store/sqlite.ts";

export interface AccountFiles {
  pathOf(id: string): string;
  /** Makes the database of a new account; `fill` gives it what it starts with. */
  create(id: string, fill: (path: string) => void): void;
  open(id: string): Connection;
  /** Deletes the database and all that lies beside it. */
  remove(id: string): void;
  /** What to tell of a database in which damage was found. */
  damaged(id: string, fault: unknown): Refusal;
}

interface Options {
  folder: string;
  steps: Migration[];
  connecting?: Connecting;
  /** Whether the user is at the computer that the files are on. */
  ownComputer: boolean;
  /** Throws for an id that has no account: somebody may still hold that of a deleted one. */
  assertExists(id: string): void;
  /** What has to be done in a file before anybody uses it. */
  prepare(id: string, connection: Connection): void;
}

/** For so long a failed update isn't tried again, since it may take long each time, unless the file was replaced. */
const RETRY_AFTER_MS = 60_000;
const MAX_OPEN_FILES = 1_500;

export function accountFiles(options: Options): AccountFiles {
  const { folder, steps, connecting, ownComputer, assertExists, prepare } = options;
  const failures = new Map<string, { refusal: Refusal; at: number; changed: number }>();
  const pathOf = (id: string) => join(folder, `${id}.db`);

  /** The log tells whoever runs the service; the reply, who can do nothing about files, only what concerns them. */
  function unavailable(what: string, id: string, remedy: string, cause: unknown = ""): Refusal {
    const full = `${what}: ${pathOf(id)}. ${remedy}`;
    console.error(`[service] ${full}`, cause);
    const short = `${what}. Turn to whoever runs your Halvery service.`;
    return refuse("RECORDS_UNAVAILABLE", ownComputer ? full : short);
  }

  function remove(id: string): void {
    const names = readdirSync(folder).filter((name) => name.startsWith(`${id}.db`));
    for (const name of names) {
      rmSync(join(folder, name), { recursive: name.endsWith(FILES_END), force: true });
    }
  }

  function damaged(id: string, fault: unknown): Refusal {
    return unavailable(
      "The file with your records is damaged, and nothing more is saved in it",
      id,
      `Export what can still be read. To go on, ${recoverySteps(pathOf(id))}`,
      fault,
    );
  }

  function missing(id: string): Refusal {
    assertExists(id);
    const path = pathOf(id);
    const remedy = `Put it back with ${basename(path)}-wal, if that is missing too, and try again. If it is lost, ${recoverySteps(path)}`;
    return unavailable("The file with your records is missing", id, remedy);
  }

  /** Why the file stays closed; undefined for what may pass by itself. */
  function whyClosed(id: string, error: unknown): Refusal | undefined {
    const isInStep = Object(error).step !== undefined;
    if (isInStep && isDamaged(error)) {
      return unavailable(
        "The file with your records is damaged, so this version of Halvery could not bring it up to date, and left it as it was",
        id,
        "Start the version that you had before, export a backup there, and restore it in a new account here.",
        error,
      );
    }
    if (isDamaged(error)) {
      const what = "The file with your records is damaged and can't be opened";
      return unavailable(what, id, `To go on, ${recoverySteps(pathOf(id))}`, error);
    }
    if (!isInStep || isDiskFull(error)) return undefined;
    return unavailable(
      "This version of Halvery could not open your records, and left them as they were",
      id,
      `Start the version that you had before. (${(error as Error).message})`,
    );
  }

  return {
    pathOf,
    remove,
    damaged,
    create(id, fill) {
      const draft = `${id}.db.new`;
      // Under another name until it holds all that a new account starts with.
      fill(join(folder, draft));
      renameSync(join(folder, draft), pathOf(id));
    },
    open(id) {
      const path = pathOf(id);
      if (isMissingOrEmpty(path)) throw missing(id);
      const failure = failures.get(id);
      const { mtimeMs: changed } = statSync(path);
      if (failure?.changed === changed && performance.now() - failure.at < RETRY_AFTER_MS) {
        throw failure.refusal;
      }
      failures.delete(id);
      deleteOldCopies(path);
      try {
        const connection = openUpToDate(path, steps, connecting);
        return orCloseConnection(connection, () => prepare(id, connection));
      } catch (error) {
        if (error instanceof NoRecords) throw missing(id);
        const refusal = whyClosed(id, error);
        if (!refusal) throw error;
        failures.set(id, { refusal, at: performance.now(), changed: statSync(path).mtimeMs });
        throw refusal;
      }
    },
  };
}

/** Each takes up to six of the system's handles, and there are connections, too. */
export function maxOpenFiles(): number {
  try {
    const limits = readFileSync("/proc/self/limits", "utf8");
    const handles = Number(/^Max open files\s+(\d+)/m.exec(limits)?.[1]);
    return Math.min(MAX_OPEN_FILES, Math.ceil(handles / 10)) || MAX_OPEN_FILES;
  } catch {
    // Other systems have enough for that.
    return MAX_OPEN_FILES;
  }
}

/** An empty file, such as of a copy that broke off. With tables it would pass for a company without records. */
class NoRecords extends Error {}

export function openUpToDate(
  path: string,
  steps: Migration[],
  connecting?: Connecting,
): Connection {
  const nothing = `There are no records in ${path}.`;
  if (isMissingOrEmpty(path)) throw new NoRecords(nothing);
  const connection = openSqlite(path, connecting);
  return orCloseConnection(connection, () => {
    if (!connection.get("SELECT 1 FROM sqlite_schema LIMIT 1")) throw new NoRecords(nothing);
    runMigrations(connection, steps);
  });
}

/** By the names of the steps that made them. */
const emptyFiles = new Map<string, Buffer>();

/** A new file, with all tables and no records. To make them anew for each account would keep others waiting. */
export function makeTables(path: string, steps: Migration[]): void {
  const made = steps.map(({ name }) => name).join();
  const empty = emptyFiles.get(made);
  if (empty) {
    writeFileSync(path, empty, { flush: true });
    return;
  }
  const connection = openSqlite(path);
  orCloseConnection(connection, () => runMigrations(connection, steps)).close();
  emptyFiles.set(made, readFileSync(path));
}

function orCloseConnection(connection: Connection, begin: () => void): Connection {
  try {
    begin();
    return connection;
  } catch (error) {
    connection.close();
    throw error;
  }
}

function recoverySteps(path: string): string {
  const [newest] = copiesOf(path);
  const backup = "sign up with another address and restore a backup there.";
  if (!newest) return backup;
  const day = statSync(newest).mtime.toISOString().slice(0, 10);
  // What they hold would be written into the copy.
  const beside = `delete ${basename(path)}-wal and ${basename(path)}-shm where there are any`;
  return `quit Halvery, ${beside}, and put the copy of ${day} in its place, which is ${newest}, or ${backup}`;
}
