/** Recognises errors of files and databases that the user has to fix, or that pass by themselves. */

/** The disk was full when a file or row was written, or when SQLite opened a database. */
export function isDiskFull(error: unknown): boolean {
  const { code } = (error ?? {}) as { code?: unknown };
  return (
    ["ENOSPC", "EDQUOT"].includes(String(code)) ||
    [SQLITE_FULL, SQLITE_IOERR_SHMSIZE].includes(sqliteCode(error))
  );
}

/** The file is damaged, or is no database. */
export function isDamaged(error: unknown): boolean {
  return [SQLITE_CORRUPT, SQLITE_NOTADB].includes(sqliteCode(error) & 0xff);
}

/** Another process is writing to the same database. */
export function isBusy(error: unknown): boolean {
  return (sqliteCode(error) & 0xff) === SQLITE_BUSY;
}

/** The file or its disk can't be written. */
export function isReadOnly(error: unknown): boolean {
  const { code } = (error ?? {}) as { code?: unknown };
  return (
    ["EROFS", "EACCES", "EPERM"].includes(String(code)) ||
    // SQLite can't even open such a database for reading, because it has to write a lock file beside it.
    [SQLITE_READONLY, SQLITE_CANTOPEN].includes(sqliteCode(error) & 0xff) ||
    // The operating system makes a disk read-only when it begins to fail, even while files are open.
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
