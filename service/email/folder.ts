/** How far a folder of a mail server has been read, and reading on from there. */

import { setImmediate } from "node:timers/promises";
import type { MailboxObject, StatusObject } from "imapflow";
import { HOUR_MS } from "../../domain/durations.ts";
import type { ImapFlow } from "../ground/providers/mail-servers.ts";
import { type Account, insert, type Tx, update } from "../ground/store/account.ts";
import { inParts } from "../ground/store/parts.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { type FetchedMail, fetchMails, type MailReader } from "./fetch.ts";
import { type Found, fileMessage } from "./file-message.ts";
import { ownAddresses } from "./mailboxes.ts";
import { customerOfForm } from "./partner.ts";
import { leavePlaces, putAside } from "./places.ts";
import { takeReadMarks } from "./read-marks.ts";

export interface Folder {
  path: string;
  folder: Found["folder"];
  /** What the user has put there are notes and the like. */
  isOthersOnly?: boolean;
  /** As it was before it was opened. */
  status?: StatusObject;
}

/** How it goes with a mailbox, over several connections if need be. */
export interface Reading {
  read: MailReader;
  /** How many messages weren't known. */
  inserted: number;
  /** How many are asked for together. */
  atOnce: number;
  /** The connection ended, or the server refused, as messages were asked for. */
  brokeOff: boolean;
}

export const AT_ONCE = 100;

export interface FolderReader {
  /** Reads what has arrived since, and takes over what has changed. */
  news(): Promise<void>;
  /** Nothing of it was read yet. */
  isFresh(): boolean;
  /** Whether there is older mail to be read. */
  hasHistory(): boolean;
  /** Reads a portion of it, the newest first. */
  history(): Promise<void>;
  /** Tries those again that couldn't be read. */
  retry(): Promise<void>;
}

interface State {
  id: string;
  uid_validity: string;
  last_uid: number;
  first_uid: number;
  message_count: number;
  modseq: string | null;
  unseen_count: number | null;
  updated_at: string;
}

const LAST = 2 ** 32 - 1;
/** In one transaction, since nobody else can save meanwhile. */
const WRITTEN_AT_ONCE = 10;

/** Of the folder that the client has open. */
export async function folderReader(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
  { path, folder, isOthersOnly, status }: Folder,
  reading: Reading,
): Promise<FolderReader> {
  if (!client.mailbox) throw new Error(`${path} isn't open.`);
  // What changes from now on is seen the next time.
  const opened = stateAt(client.mailbox);
  await forgetNumbers(account, opened, knownState(account, mailboxId, path));
  const state = account.write((tx) => stateOf(tx, opened, mailboxId, path));
  const own = ownAddresses(account);
  const lastLook = account.get<{ at: string | null }>(
    "SELECT last_sync_at AS at FROM email_accounts WHERE id = ?",
    mailboxId,
  )?.at;
  // Servers tell whole seconds.
  const sinceThen = lastLook?.slice(0, "2027-01-01T09:00:00".length);
  let older: number[] | undefined;

  function save(fields: Partial<State>): void {
    Object.assign(state, fields);
    account.write((tx) => update(tx, "email_folders", state.id, fields));
  }

  async function read(uids: number[], isNew: boolean): Promise<void> {
    if (!client.usable) throw new Error("The connection to the mail server broke off.");
    try {
      for await (const mails of fetchMails(client, uids, reading.read)) {
        for (let at = 0; at < mails.length; at += WRITTEN_AT_ONCE) {
          const some = mails
            .slice(at, at + WRITTEN_AT_ONCE)
            .map((one) => foundAs(one, isNew))
            .filter(({ isOwn, mail }) => !isOthersOnly || (mail.from && !isOwn));
          reading.inserted += account.write(
            (tx) => some.filter((one) => fileMessage(tx, one)).length,
          );
          await setImmediate();
        }
      }
    } catch (error) {
      // Many servers hang up when they can't read a message. It is found by asking for ever fewer, and left out.
      const [uid, ...others] = uids;
      if (uid && others.length === 0) {
        if (account.write((tx) => putAside(tx, { folder_id: state.id, uid }, isNew))) {
          console.warn(`[email] A message in ${path} can't be read: ${(error as Error).message}`);
        }
      }
      reading.brokeOff = true;
      reading.atOnce = others.length > 0 ? Math.ceil(uids.length / 10) : AT_ONCE;
      if (others.length > 0) throw error;
    }
  }

  function foundAs({ uid, isSeen, receivedAt, mail }: FetchedMail, isNew: boolean): Found {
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
      place: { folder_id: state.id, uid },
      isSeen,
      // Nothing was received in the time to come.
      receivedAt: [time, now].sort()[0] as string,
      // A folder may be new, too, such as one for a rule that was just made.
      isNew: isNew || (sinceThen !== undefined && time >= sinceThen),
      mail: customer ? { ...mail, from: customer } : mail,
    };
  }

  return {
    async news() {
      const uids = await uidsOf(client, state.last_uid + 1, opened.last_uid);
      while (uids.length > 0) {
        const some = uids.splice(0, reading.atOnce);
        await read(some, true);
        const message_count = state.message_count + some.length;
        save({ last_uid: some.at(-1), message_count });
      }
      await takeReadMarks(client, account, state.id, state.modseq);
      if (opened.message_count < state.message_count) await letGo(client, account, state.id);
      save({ ...opened, unseen_count: status?.unseen ?? null });
    },
    isFresh: () => state.first_uid > state.last_uid,
    hasHistory: () => state.first_uid > 1,
    async history() {
      older ??= await uidsOf(client, 1, Math.min(state.first_uid - 1, state.last_uid));
      const some = older.splice(-reading.atOnce);
      await read(some, false);
      if (older.length === 0) await leaveUnfound(account, state.id);
      save({ first_uid: older.length > 0 ? some[0] : 1 });
    },
    async retry() {
      const aside = account.all<{ id: string; uid: number; is_new: 0 | 1 }>(
        "SELECT id, uid, is_new FROM email_places WHERE folder_id = ? AND message_id IS NULL ORDER BY id",
        state.id,
      );
      for (const { id, uid, is_new } of aside) {
        await read([uid], is_new === 1);
        // Its place is now that of the message, or the last one of those put aside, or it was deleted.
        account.write((tx) => tx.run("DELETE FROM email_places WHERE id = ?", id));
        if (!client.usable) return;
      }
    },
  };
}

type Opened = Pick<State, "uid_validity" | "last_uid" | "message_count" | "modseq">;

function stateAt({ uidValidity, uidNext, exists, highestModseq }: MailboxObject): Opened {
  return {
    uid_validity: uidValidity.toString(),
    last_uid: uidNext - 1,
    message_count: exists,
    modseq: highestModseq?.toString() ?? null,
  };
}

const STATE =
  "id, uid_validity, last_uid, first_uid, message_count, modseq, unseen_count, updated_at";

function knownState(db: Db, accountId: string, path: string): State | undefined {
  return db.get<State>(
    `SELECT ${STATE} FROM email_folders WHERE account_id = ? AND path = ?`,
    accountId,
    path,
  );
}

/** Whether there is nothing to be read: the folder needn't even be opened then. */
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
  const isFresh = known.updated_at > new Date(account.now().getTime() - HOUR_MS).toISOString();
  return folder !== "inbox" && isFresh && known.unseen_count === (status.unseen ?? null);
}

/** Of letters in a folder that the server has numbered anew. Until all are forgotten, it is known by its old numbering. */
async function forgetNumbers(account: Account, opened: Opened, known?: State): Promise<void> {
  if (!known || known.uid_validity === opened.uid_validity) return;
  const places = account.all<{ id: string }>(
    "SELECT id FROM email_places WHERE folder_id = ? AND uid IS NOT NULL AND message_id IS NOT NULL ORDER BY rowid",
    known.id,
  );
  const ids = places.map(({ id }) => id);
  const forget = "UPDATE email_places SET uid = NULL WHERE id IN (SELECT value FROM json_each(?))";
  await inParts(account, ids, (tx, some) => tx.run(forget, JSON.stringify(some)));
}

/** A folder that is new to us, or that the server has numbered anew, is read from its end back to its beginning. */
function stateOf(tx: Tx, opened: Opened, account_id: string, path: string): State {
  const known = knownState(tx, account_id, path);
  if (known?.uid_validity === opened.uid_validity) return known;
  // Beyond the last one, so that there is a history to be read also where the folder is empty.
  const fresh = { ...opened, first_uid: opened.last_uid + 2 };
  if (known) {
    tx.run("DELETE FROM email_places WHERE folder_id = ? AND message_id IS NULL", known.id);
    update(tx, "email_folders", known.id, fresh);
  } else {
    insert(tx, "email_folders", { ...fresh, account_id, path });
  }
  return knownState(tx, account_id, path) as State;
}

/** Of all but these. What lay in one that was renamed is found again under its new name. */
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

/** In rising order, both ends included. */
async function uidsOf(client: ImapFlow, first: number, last: number): Promise<number[]> {
  if (first > last) return [];
  const found = await client.search({ uid: `${first}:${last}` }, { uid: true });
  // Taken for an empty folder, this would lose messages.
  if (!found) throw new Error("The mail server doesn't say what the folder holds.");
  return found.sort((a, b) => a - b);
}

/** Of all places, this many are looked at together. */
const SPAN = 10_000;

/** What is no longer in the folder. */
async function letGo(client: ImapFlow, account: Account, folderId: string): Promise<void> {
  const there = new Set(await uidsOf(client, 1, LAST));
  let last = 0;
  for (;;) {
    const some = account.all<{ id: string; uid: number }>(
      `SELECT id, uid FROM email_places WHERE folder_id = ? AND uid > ? ORDER BY uid LIMIT ${SPAN}`,
      folderId,
      last,
    );
    await leave(
      account,
      some.filter(({ uid }) => !there.has(uid)),
    );
    last = some.at(-1)?.uid ?? last;
    if (some.length < SPAN) return;
    await setImmediate();
  }
}

/** What was there before the server numbered the folder anew, and isn't any more. */
async function leaveUnfound(account: Account, folderId: string): Promise<void> {
  const unfound = account.all<{ id: string }>(
    "SELECT id FROM email_places WHERE folder_id = ? AND uid IS NULL ORDER BY rowid",
    folderId,
  );
  await leave(account, unfound);
}

const leave = (account: Account, places: { id: string }[]) => inParts(account, places, leavePlaces);
