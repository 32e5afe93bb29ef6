/** How far the folders of a mail server have been read. */
import type { MailboxObject, StatusObject } from "imapflow";
import { HOUR_MS } from "../../domain/durations.ts";
import { type Account, insert, type Tx, update } from "../ground/store/account.ts";
import { inParts } from "../ground/store/parts.ts";
import type { Db } from "../ground/store/sqlite.ts";
import type { Found } from "./file-message.ts";

export interface Folder {
  path: string;
  folder: Found["folder"];
  /** What the user has put there are notes and the like. */
  isOthersOnly?: boolean;
  /** As it was before it was opened. */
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

/** The part of the state that the server tells. */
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

function knownState(db: Db, accountId: string, path: string): FolderState | undefined {
  return db.get<FolderState>(
    `SELECT ${STATE} FROM email_folders WHERE account_id = ? AND path = ?`,
    accountId,
    path,
  );
}

/** Returns true if the folder has nothing new, so that it needn't be opened. */
export function isUpToDate(
  account: Account,
  accountId: string,
  { path, folder, status }: Folder,
): boolean {
  const known = knownState(account, accountId, path);
  if (
    !status ||
    known?.first_uid !== 1 ||
    known.uid_validity !== status.uidValidity?.toString() ||
    known.last_uid + 1 !== status.uidNext ||
    known.message_count !== status.messages
  ) {
    return false;
  }
  if (status.highestModseq) return known.modseq === status.highestModseq.toString();
  // Some servers don't count changes. One mail read and another marked unread there are only seen by looking.
  const isRecent = known.updated_at > new Date(account.now().getTime() - HOUR_MS).toISOString();
  return folder !== "inbox" && isRecent && known.unseen_count === (status.unseen ?? null);
}

/** Returns how far the folder has been read. Begins anew if it is new to us, or if the server has numbered its messages anew. */
export async function startState(
  account: Account,
  mailboxId: string,
  path: string,
  opened: ServerState,
): Promise<FolderState> {
  await forgetNumbers(account, opened, knownState(account, mailboxId, path));
  return account.write((tx) => stateOf(tx, opened, mailboxId, path));
}

/**
 * Removes the old numbers of messages after the server has numbered them anew. The folder keeps its old state until all are
 * removed, so that the next try goes on after an interruption.
 */
async function forgetNumbers(
  account: Account,
  opened: ServerState,
  known?: FolderState,
): Promise<void> {
  if (!known || known.uid_validity === opened.uid_validity) return;
  const places = account.all<{ id: string }>(
    "SELECT id FROM email_places WHERE folder_id = ? AND uid IS NOT NULL AND message_id IS NOT NULL ORDER BY rowid",
    known.id,
  );
  const ids = places.map(({ id }) => id);
  const forget = "UPDATE email_places SET uid = NULL WHERE id IN (SELECT value FROM json_each(?))";
  await inParts(account, ids, (tx, some) => tx.run(forget, JSON.stringify(some)));
}

function stateOf(tx: Tx, opened: ServerState, account_id: string, path: string): FolderState {
  const known = knownState(tx, account_id, path);
  if (known?.uid_validity === opened.uid_validity) return known;
  // The folder is read from its end back to its beginning. Start after the last message, so that an empty folder has older
  // messages to read, too.
  const fresh = { ...opened, first_uid: opened.last_uid + 2 };
  if (known) {
    tx.run("DELETE FROM email_places WHERE folder_id = ? AND message_id IS NULL", known.id);
    update(tx, "email_folders", known.id, fresh);
  } else {
    insert(tx, "email_folders", { ...fresh, account_id, path });
  }
  return knownState(tx, account_id, path) as FolderState;
}

/** Forgets all folders but these. The messages of a renamed folder are found again under its new name. */
export function forgetFolders(tx: Tx, accountId: string, paths: readonly string[]): void {
  const gone = tx.all<{ id: string }>(
    "DELETE FROM email_folders WHERE account_id = ? AND path NOT IN (SELECT value FROM json_each(?)) RETURNING id",
    accountId,
    JSON.stringify(paths),
  );
  for (const { id } of gone) tx.run("DELETE FROM email_places WHERE folder_id = ?", id);
}

/**
 * The paths of folders with messages that couldn't be read. As the server may hang up at each, the one that was tried
 * longest ago comes first.
 */
export function foldersWithUnread(db: Db, accountId: string): string[] {
  const rows = db.all<{ path: string }>(
    `SELECT f.path FROM email_folders f JOIN email_places p ON p.folder_id = f.id
     WHERE f.account_id = ? AND p.message_id IS NULL GROUP BY f.id ORDER BY min(p.id)`,
    accountId,
  );
  return rows.map(({ path }) => path);
}
