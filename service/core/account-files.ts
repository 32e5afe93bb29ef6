/**
 * Opens the database files of accounts, and brings them up to date first. If a file can't be opened, the error says
 * what the user can do. A missing file is never replaced by an empty one.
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
  /** Creates the database of a new account. `fill` writes its first content. */
  create(id: string, fill: (path: string) => void): void;
  open(id: string): Connection;
  remove(id: string): void;
  damaged(id: string, fault: unknown): Refusal;
}

interface Options {
  folder: string;
  steps: Migration[];
  connecting?: Connecting;
  /** Whether the service runs on the user's own computer, where they can repair files. */
  ownComputer: boolean;
  /** Throws if there is no account with this id. Old sessions may still name a deleted account. */
  assertExists(id: string): void;
  /** Called with each opened file before anybody uses it. */
  prepare(id: string, connection: Connection): void;
}

/**
 * A failed update isn't repeated within this time, because each try may take long. A replaced file is tried at once.
 */
const RETRY_AFTER_MS = 60_000;
const MAX_OPEN_FILES = 1_500;

export function accountFiles(options: Options): AccountFiles {
  const { folder, steps, connecting, ownComputer, assertExists, prepare } = options;
  const failures = new Map<string, { refusal: Refusal; at: number; changed: number }>();
  const pathOf = (id: string) => join(folder, `${id}.db`);

  /**
   * Logs the path and the fix for whoever runs the service. Users of a shared service can't repair files, so they get
   * a shorter message.
   */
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

  /** Returns the error to show, or undefined if the problem may pass by itself. */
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
      // Rename the file only when it is complete, so that a crash leaves no half-made account.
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

/**
 * Returns how many account files may be open at once. Each needs up to six file handles, and connections need some
 * too.
 */
export function maxOpenFiles(): number {
  try {
    const limits = readFileSync("/proc/self/limits", "utf8");
    const handles = Number(/^Max open files\s+(\d+)/m.exec(limits)?.[1]);
    return Math.min(MAX_OPEN_FILES, Math.ceil(handles / 10)) || MAX_OPEN_FILES;
  } catch {
    // Only Linux has this file. Other systems allow enough handles.
    return MAX_OPEN_FILES;
  }
}

/**
 * Thrown for an empty file, such as an interrupted copy. Creating tables in it would make it look like an account
 * without records.
 */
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

/** Empty databases, by the names of their migrations. */
const emptyFiles = new Map<string, Buffer>();

/**
 * Writes a new file with all tables and no records. It copies a finished one, because creating the tables each time
 * would keep other requests waiting.
 */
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
  // Otherwise SQLite would write the content of these files into the restored copy.
  const beside = `delete ${basename(path)}-wal and ${basename(path)}-shm where there are any`;
  return `quit Halvery, ${beside}, and put the copy of ${day} in its place, which is ${newest}, or ${backup}`;
}
