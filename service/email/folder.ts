/** Reads a folder of a mail server. Continues where the last time ended. */

import { setImmediate } from "node:timers/promises";
import type { ImapFlow } from "../core/providers/mail-servers.ts";
import { type Account, update } from "../core/store/account.ts";
import { writeInChunks } from "../core/store/chunks.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { type FetchedMail, fetchMails, type MailReader } from "./fetch.ts";
import {
  type Folder,
  type FolderState,
  type ServerState,
  serverStateOf,
  startState,
} from "./folder-state.ts";
import { ownAddresses } from "./mailboxes.ts";
import { customerOfForm } from "./partner.ts";
import { deletePositions, saveUnreadable } from "./positions.ts";
import { takeReadMarks } from "./read-marks.ts";
import { type ServerMessage, storeMessage } from "./store-message.ts";

/**
 * The progress with a mailbox, which may need several connections. Within a connection only `readMessages` changes it.
 * It isn't returned, because an error ends the connection, and the next one has to ask for fewer messages.
 */
export interface ReadProgress {
  read: MailReader;
  /** Refuses if there is no room for more emails. They stay on the server then. */
  assertRoom(): void;
  inserted: number;
  batchSize: number;
  /** True if the connection broke, or the server refused, while messages were fetched. */
  hasBrokenOff: boolean;
}

export const BATCH_SIZE = 100;
/** Messages in one transaction. Few, because other writes have to wait. */
const WRITE_BATCH_SIZE = 10;

export interface OpenFolder {
  client: ImapFlow;
  account: Account;
  mailboxId: string;
  folder: Folder;
  /** The server's state when the folder was opened. Later changes are read the next time. */
  opened: ServerState;
  /** The same as in the database. `save` changes both. */
  state: FolderState;
  own: ReadonlySet<string>;
  /** When the mailbox was last read, without milliseconds, because servers don't have them. */
  lastSyncAt?: string;
}

export async function openFolder(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
  folder: Folder,
): Promise<OpenFolder> {
  if (!client.mailbox) throw new Error(`${folder.path} isn't open.`);
  const opened = serverStateOf(client.mailbox);
  const state = await startState(account, mailboxId, folder.path, opened);
  const mailbox = account.get<{ last_sync_at: string | null }>(
    "SELECT last_sync_at FROM email_accounts WHERE id = ?",
    mailboxId,
  );
  const lastSyncAt = mailbox?.last_sync_at?.slice(0, "2027-01-01T09:00:00".length);
  return {
    client,
    account,
    mailboxId,
    folder,
    opened,
    state,
    own: ownAddresses(account),
    lastSyncAt,
  };
}

export async function readNew(open: OpenFolder, progress: ReadProgress): Promise<void> {
  const { client, account, folder, opened, state } = open;
  const uids = await uidsOf(client, state.last_uid + 1, opened.last_uid);
  while (uids.length > 0) {
    const batch = uids.splice(0, progress.batchSize);
    await readMessages(open, progress, batch, true);
    await save(open, { last_uid: batch.at(-1), message_count: state.message_count + batch.length });
  }
  await takeReadMarks(client, account, state.id, state.modseq);
  if (opened.message_count < state.message_count) await removeMissing(open);
  await save(open, { ...opened, unseen_count: folder.status?.unseen ?? null });
}

export const isNeverRead = ({ state }: OpenFolder): boolean => state.first_uid > state.last_uid;

export const hasOlder = ({ state }: OpenFolder): boolean => state.first_uid > 1;

/** Reads the newest messages first, until the time is up, but at least one portion. */
export async function readOlder(
  open: OpenFolder,
  progress: ReadProgress,
  until: number,
): Promise<void> {
  const { client, account, state } = open;
  const uids = await uidsOf(client, 1, Math.min(state.first_uid - 1, state.last_uid));
  do {
    const batch = uids.splice(-progress.batchSize);
    await readMessages(open, progress, batch, false);
    if (uids.length === 0) await removeLeftOver(account, state.id);
    await save(open, { first_uid: uids.length > 0 ? batch[0] : 1 });
  } while (hasOlder(open) && performance.now() < until);
}

export async function retryUnreadable(open: OpenFolder, progress: ReadProgress): Promise<void> {
  const { client, account, state } = open;
  const unreadable = account.all<{ id: string; uid: number; is_new: 0 | 1 }>(
    "SELECT id, uid, is_new FROM email_places WHERE folder_id = ? AND message_id IS NULL ORDER BY id",
    state.id,
  );
  for (const { id, uid, is_new } of unreadable) {
    await readMessages(open, progress, [uid], is_new === 1);
    // The position is no longer needed. The message was stored, was deleted, or has a new entry as unreadable.
    await writeWhenFree(account, (tx) => tx.run("DELETE FROM email_places WHERE id = ?", id));
    if (!client.usable) return;
  }
}

async function save({ account, state }: OpenFolder, fields: Partial<FolderState>): Promise<void> {
  Object.assign(state, fields);
  await writeWhenFree(account, (tx) => update(tx, "email_folders", state.id, fields));
}

async function readMessages(
  open: OpenFolder,
  progress: ReadProgress,
  uids: number[],
  isNew: boolean,
): Promise<void> {
  const { client, account, folder, state } = open;
  if (!client.usable) throw new Error("The connection to the mail server broke off.");
  progress.assertRoom();
  try {
    for await (const mails of fetchMails(client, uids, progress.read)) {
      for (let start = 0; start < mails.length; start += WRITE_BATCH_SIZE) {
        const batch = mails
          .slice(start, start + WRITE_BATCH_SIZE)
          .map((mail) => toServerMessage(open, mail, isNew))
          .filter(({ isOwn, mail }) => !folder.isOnlyFromOthers || (mail.from && !isOwn));
        progress.inserted += await writeWhenFree(
          account,
          (tx) => batch.filter((message) => storeMessage(tx, message)).length,
        );
        await setImmediate();
      }
    }
  } catch (error) {
    // Otherwise a message that fills the disk would count as one that the server can't read.
    progress.assertRoom();
    // Many servers close the connection when they can't read a message. Asks for fewer and fewer messages until only that
    // one is left, and skips it.
    const [uid, ...others] = uids;
    if (uid && others.length === 0) {
      if (
        await writeWhenFree(account, (tx) =>
          saveUnreadable(tx, { folder_id: state.id, uid }, isNew),
        )
      ) {
        const { message } = error as Error;
        console.warn(`[email] A message in ${folder.path} can't be read: ${message}`);
      }
    }
    progress.hasBrokenOff = true;
    progress.batchSize = others.length > 0 ? Math.ceil(uids.length / 10) : BATCH_SIZE;
    if (others.length > 0) throw error;
  }
}

function toServerMessage(
  { account, mailboxId, folder: { folder }, state, own, lastSyncAt }: OpenFolder,
  { uid, isSeen, receivedAt, mail }: FetchedMail,
  isNew: boolean,
): ServerMessage {
  const now = account.now().toISOString();
  const time = receivedAt ?? mail.sentAt ?? now;
  const customer = customerOfForm(mail, own);
  const isOwn = !customer && own.has(mail.from?.email.toLowerCase() ?? "");
  const isSent = !customer && (folder === "sent" || (folder === "archive" && isOwn));
  return {
    account_id: mailboxId,
    direction: isSent ? "outbound" : "inbound",
    isOwn,
    folder: isSent ? "sent" : folder === "inbox" ? folder : "archive",
    position: { folder_id: state.id, uid },
    isSeen,
    // The time of receipt can't be in the future.
    receivedAt: [time, now].sort()[0] as string,
    // A message in a folder that is read for the first time may be new, too, for example if the user has just created a
    // rule.
    isNew: isNew || (lastSyncAt !== undefined && time >= lastSyncAt),
    mail: customer ? { ...mail, from: customer } : mail,
  };
}

/** Returns the numbers in ascending order, both ends included. */
async function uidsOf(client: ImapFlow, first: number, last: number): Promise<number[]> {
  if (first > last) return [];
  const found = await client.search({ uid: `${first}:${last}` }, { uid: true });
  // If this counted as an empty folder, messages would be lost.
  if (!found) throw new Error("The mail server doesn't say what the folder holds.");
  return found.sort((a, b) => a - b);
}

const LARGEST_UID = 2 ** 32 - 1;
const COMPARE_SIZE = 10_000;

async function removeMissing({ client, account, state }: OpenFolder): Promise<void> {
  const uidsThere = new Set(await uidsOf(client, 1, LARGEST_UID));
  let last = 0;
  for (;;) {
    const batch = account.all<{ id: string; uid: number }>(
      `SELECT id, uid FROM email_places WHERE folder_id = ? AND uid > ? ORDER BY uid LIMIT ${COMPARE_SIZE}`,
      state.id,
      last,
    );
    await removePositions(
      account,
      batch.filter(({ uid }) => !uidsThere.has(uid)),
    );
    last = batch.at(-1)?.uid ?? last;
    if (batch.length < COMPARE_SIZE) return;
    await setImmediate();
  }
}

/** Removes old positions for which no message was found after the server had renumbered the folder. */
async function removeLeftOver(account: Account, folderId: string): Promise<void> {
  const unfound = account.all<{ id: string }>(
    "SELECT id FROM email_places WHERE folder_id = ? AND uid IS NULL ORDER BY rowid",
    folderId,
  );
  await removePositions(account, unfound);
}

const removePositions = (account: Account, places: { id: string }[]) =>
  writeInChunks(account, places, deletePositions);
