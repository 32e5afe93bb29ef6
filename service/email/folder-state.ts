/** Stores how far the folders of a mail server have been read. */
import type { MailboxObject, StatusObject } from "imapflow";
import { HOUR_MS } from "../../domain/durations.ts";
import { type Account, insert, type Tx, update } from "../core/store/account.ts";
import { writeInChunks } from "../core/store/chunks.ts";
import type { Db } from "../core/store/sqlite.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import type { ServerMessage } from "./store-message.ts";

export interface Folder {
  path: string;
  folder: ServerMessage["folder"];
  /** True if the user's own entries in this folder are notes and the like, not emails. */
  isOnlyFromOthers?: boolean;
  /** The status before the folder was opened. */
  status?: StatusObject;
}

export interface FolderState {
  id: string;
  uid_validity: string;
  last_uid: number;
  first_uid: number;
  message_count: number;
  modseq: string | null;
  unseen_count: number | null;
  updated_at: string;
}

export type ServerState = Pick<
  FolderState,
  "uid_validity" | "last_uid" | "message_count" | "modseq"
>;

export function serverStateOf({
  uidValidity,
  uidNext,
  exists,
  highestModseq,
}: MailboxObject): ServerState {
  return {
    uid_validity: uidValidity.toString(),
    last_uid: uidNext - 1,
    message_count: exists,
    modseq: highestModseq?.toString() ?? null,
  };
}

const STATE =
  "id, uid_validity, last_uid, first_uid, message_count, modseq, unseen_count, updated_at";

function storedState(db: Db, accountId: string, path: string): FolderState | undefined {
  return db.get<FolderState>(
    `SELECT ${STATE} FROM email_folders WHERE account_id = ? AND path = ?`,
    accountId,
    path,
  );
}

/** Returns true if the folder needn't be opened. */
export function isUpToDate(
  account: Account,
  accountId: string,
  { path, folder, status }: Folder,
): boolean {
  const stored = storedState(account, accountId, path);
  if (
    !status ||
    stored?.first_uid !== 1 ||
    stored.uid_validity !== status.uidValidity?.toString() ||
    stored.last_uid + 1 !== status.uidNext ||
    stored.message_count !== status.messages
  ) {
    return false;
  }
  if (status.highestModseq) return stored.modseq === status.highestModseq.toString();
  // Some servers don't number their changes, and the counts may stay the same. So the inbox is always opened, and other
  // folders once an hour.
  const isRecent = stored.updated_at > new Date(account.now().getTime() - HOUR_MS).toISOString();
  return folder !== "inbox" && isRecent && stored.unseen_count === (status.unseen ?? null);
}

/**
 * Returns how far the folder has been read. Starts again if the folder is new, or if the server has renumbered its
 * messages.
 */
export async function startState(
  account: Account,
  mailboxId: string,
  path: string,
  opened: ServerState,
): Promise<FolderState> {
  await removeOldNumbers(account, opened, storedState(account, mailboxId, path));
  return writeWhenFree(account, (tx) => ensureState(tx, opened, mailboxId, path));
}

/**
 * Removes the old numbers of messages after the server has renumbered them. The folder keeps its old state until all
 * are removed, so that the next try continues after an interruption.
 */
async function removeOldNumbers(
  account: Account,
  opened: ServerState,
  stored?: FolderState,
): Promise<void> {
  if (!stored || stored.uid_validity === opened.uid_validity) return;
  const places = account.all<{ id: string }>(
    "SELECT id FROM email_places WHERE folder_id = ? AND uid IS NOT NULL AND message_id IS NOT NULL ORDER BY rowid",
    stored.id,
  );
  const ids = places.map(({ id }) => id);
  const forget = "UPDATE email_places SET uid = NULL WHERE id IN (SELECT value FROM json_each(?))";
  await writeInChunks(account, ids, (tx, chunk) => tx.run(forget, JSON.stringify(chunk)));
}

function ensureState(tx: Tx, opened: ServerState, account_id: string, path: string): FolderState {
  const stored = storedState(tx, account_id, path);
  if (stored?.uid_validity === opened.uid_validity) return stored;
  // Start after the last message, so that an empty folder also has something to read.
  const fresh = { ...opened, first_uid: opened.last_uid + 2 };
  if (stored) {
    tx.run("DELETE FROM email_places WHERE folder_id = ? AND message_id IS NULL", stored.id);
    update(tx, "email_folders", stored.id, fresh);
  } else {
    insert(tx, "email_folders", { ...fresh, account_id, path });
  }
  return storedState(tx, account_id, path) as FolderState;
}

/** The messages of a renamed folder are found again under its new name. */
export function deleteOtherFolders(tx: Tx, accountId: string, paths: readonly string[]): void {
  const gone = tx.all<{ id: string }>(
    "DELETE FROM email_folders WHERE account_id = ? AND path NOT IN (SELECT value FROM json_each(?)) RETURNING id",
    accountId,
    JSON.stringify(paths),
  );
  for (const { id } of gone) tx.run("DELETE FROM email_places WHERE folder_id = ?", id);
}

/**
 * Returns the paths of folders with messages that couldn't be read. The one that was tried longest ago comes first,
 * because the server may close the connection at each.
 */
export function foldersWithUnreadable(db: Db, accountId: string): string[] {
  const rows = db.all<{ path: string }>(
    `SELECT f.path FROM email_folders f JOIN email_places p ON p.folder_id = f.id
     WHERE f.account_id = ? AND p.message_id IS NULL GROUP BY f.id ORDER BY min(p.id)`,
    accountId,
  );
  return rows.map(({ path }) => path);
}
