/** What files and databases can't do anything about themselves, told apart from faults of the program. */

/** The disk had no room: for a file, for a row, or for what SQLite needs to open a database. */
export function isDiskFull(error: unknown): boolean {
  const { code } = (error ?? {}) as { code?: unknown };
  return (
    ["ENOSPC", "EDQUOT"].includes(String(code)) ||
    [SQLITE_FULL, SQLITE_IOERR_SHMSIZE].includes(sqliteCode(error))
  );
}

/** The file is no database, or a broken one. */
export function isDamaged(error: unknown): boolean {
  return [SQLITE_CORRUPT, SQLITE_NOTADB].includes(sqliteCode(error) & 0xff);
}

/** Another process is writing in the same file. */
export function isBusy(error: unknown): boolean {
  return (sqliteCode(error) & 0xff) === SQLITE_BUSY;
}

/** The file, or its disk, is kept from being written. */
export function isReadOnly(error: unknown): boolean {
  const { code } = (error ?? {}) as { code?: unknown };
  return (
    ["EROFS", "EACCES", "EPERM"].includes(String(code)) ||
    // A database that isn't written can't be opened either: others could no longer be told that it is read.
    [SQLITE_READONLY, SQLITE_CANTOPEN].includes(sqliteCode(error) & 0xff) ||
    // The system makes a disk read-only when it begins to fail, also under files that are open.
    [SQLITE_IOERR_WRITE, SQLITE_IOERR_FSYNC, SQLITE_IOERR_TRUNCATE].includes(sqliteCode(error))
  );
}

const SQLITE_BUSY = 5;
const SQLITE_READONLY = 8;
const SQLITE_CORRUPT = 11;
const SQLITE_FULL = 13;
const SQLITE_CANTOPEN = 14;
const SQLITE_NOTADB = 26;
const SQLITE_IOERR_WRITE = 778;
const SQLITE_IOERR_FSYNC = 1034;
const SQLITE_IOERR_TRUNCATE = 1546;
const SQLITE_IOERR_SHMSIZE = 4874;

function sqliteCode(error: unknown): number {
  return Number((error as { errcode?: unknown } | null)?.errcode ?? 0);
}
