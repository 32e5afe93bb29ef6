/** How far a folder of a mail server has been read, and reading on from there. */
import { setImmediate } from "node:timers/promises";
import type { MailboxObject, StatusObject } from "imapflow";
import type { ImapFlow } from "../providers/mail-servers.ts";
import { type Account, insert, type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { type FetchedMail, fetchMails } from "./fetch.ts";
import { type Found, fileMessage } from "./file-message.ts";
import { ownAddresses } from "./mailboxes.ts";
import { takeReadMarks } from "./read-marks.ts";

export interface Place {
  path: string;
  folder: Found["folder"];
}

export interface FolderReader {
  /** Reads what has arrived since, and takes over what has changed. Answers how many messages weren't known. */
  news(): Promise<number>;
  /** Nothing of it was read yet. */
  isFresh(): boolean;
  /** Whether there is older mail to be read. */
  hasHistory(): boolean;
  /** Reads a portion of it, the newest first. */
  history(): Promise<number>;
}

interface State {
  id: string;
  uid_validity: string;
  last_uid: number;
  first_uid: number;
  message_count: number;
  modseq: string | null;
}

const AT_ONCE = 100;
/** In one transaction, since nobody else can save meanwhile. */
const WRITTEN_AT_ONCE = 10;

/** Of the folder that the client has open. */
export function folderReader(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
  { path, folder }: Place,
): FolderReader {
  if (!client.mailbox) throw new Error(`${path} isn't open.`);
  // What changes from now on is seen the next time.
  const opened = stateAt(client.mailbox);
  const state = account.write((tx) => stateOf(tx, opened, mailboxId, path));
  const own = ownAddresses(account);
  let older: number[] | undefined;

  function save(fields: Partial<State>): void {
    Object.assign(state, fields);
    account.write((tx) => update(tx, "email_folders", state.id, fields));
  }

  async function read(uids: number[], isNew: boolean): Promise<number> {
    let inserted = 0;
    for await (const mails of fetchMails(client, uids)) {
      for (let at = 0; at < mails.length; at += WRITTEN_AT_ONCE) {
        const some = mails.slice(at, at + WRITTEN_AT_ONCE).map((one) => foundAs(one, isNew));
        inserted += account.write((tx) => some.filter((one) => fileMessage(tx, one)).length);
        await setImmediate();
      }
    }
    return inserted;
  }

  function foundAs({ uid, isSeen, receivedAt, mail }: FetchedMail, isNew: boolean): Found {
    const now = account.now().toISOString();
    const time = receivedAt ?? mail.sentAt ?? now;
    const isOwn = own.has(mail.from?.email.toLowerCase() ?? "");
    const isSent = folder === "sent" || (folder === "archive" && isOwn);
    return {
      account_id: mailboxId,
      direction: isSent ? "outbound" : "inbound",
      folder: isSent ? "sent" : folder,
      path,
      uid,
      isSeen,
      // Nothing was received in the time to come.
      receivedAt: [time, now].sort()[0] as string,
      isNew,
      mail,
    };
  }

  return {
    async news() {
      const after = state.last_uid;
      const uids = await uidsOf(client, `${after + 1}:*`, (uid) => uid > after);
      let inserted = 0;
      for (let at = 0; at < uids.length; at += AT_ONCE) {
        const some = uids.slice(at, at + AT_ONCE);
        inserted += await read(some, true);
        save({ last_uid: some.at(-1) });
      }
      await takeReadMarks(client, account, mailboxId, state.modseq);
      if (opened.message_count < state.message_count + uids.length) {
        await letGo(client, account, mailboxId, path);
      }
      save({ ...opened, last_uid: Math.max(state.last_uid, opened.last_uid) });
      return inserted;
    },
    isFresh: () => state.first_uid > state.last_uid,
    hasHistory: () => state.first_uid > 1,
    async history() {
      if (state.first_uid <= 1) return 0;
      const before = state.first_uid;
      older ??= await uidsOf(client, `1:${before - 1}`, (uid) => uid < before);
      const some = older.splice(-AT_ONCE);
      const inserted = await read(some, false);
      save({ first_uid: older.length > 0 ? some[0] : 1 });
      return inserted;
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

const STATE = "id, uid_validity, last_uid, first_uid, message_count, modseq";

function knownState(db: Db, accountId: string, path: string): State | undefined {
  return db.get<State>(
    `SELECT ${STATE} FROM email_folders WHERE account_id = ? AND path = ?`,
    accountId,
    path,
  );
}

/** Whether there is nothing to be read: the folder needn't even be opened then. */
export function isUpToDate(
  db: Db,
  accountId: string,
  path: string,
  { uidValidity, uidNext, messages, highestModseq }: StatusObject,
): boolean {
  const known = knownState(db, accountId, path);
  return (
    known?.first_uid === 1 &&
    known.uid_validity === uidValidity?.toString() &&
    known.last_uid + 1 === uidNext &&
    known.message_count === messages &&
    known.modseq !== null &&
    known.modseq === highestModseq?.toString()
  );
}

/** A folder that is new to us, or that the server has numbered anew, is read from its end back to its beginning. */
function stateOf(tx: Tx, opened: Opened, account_id: string, path: string): State {
  const known = knownState(tx, account_id, path);
  if (known?.uid_validity === opened.uid_validity) return known;
  const fresh = { ...opened, first_uid: opened.last_uid + 1 };
  if (!known) return { ...fresh, id: insert(tx, "email_folders", { ...fresh, account_id, path }) };
  tx.run(
    "UPDATE email_messages SET server_uid = NULL WHERE account_id = ? AND server_path = ?",
    account_id,
    path,
  );
  update(tx, "email_folders", known.id, fresh);
  return { ...fresh, id: known.id };
}

/** Of all but these. What lay in one that was renamed is found again under its new name. */
export function forgetFolders(tx: Tx, accountId: string, paths: readonly string[]): void {
  const gone = tx.all<{ path: string }>(
    "SELECT path FROM email_folders WHERE account_id = ? AND path NOT IN (SELECT value FROM json_each(?))",
    accountId,
    JSON.stringify(paths),
  );
  for (const { path } of gone) {
    tx.run(
      "UPDATE email_messages SET server_path = NULL, server_uid = NULL WHERE account_id = ? AND server_path = ?",
      accountId,
      path,
    );
    tx.run("DELETE FROM email_folders WHERE account_id = ? AND path = ?", accountId, path);
  }
}

/** In rising order. A range up to the end always names the last message. */
async function uidsOf(
  client: ImapFlow,
  range: string,
  isWanted: (uid: number) => boolean,
): Promise<number[]> {
  const found = (await client.search({ uid: range }, { uid: true })) || [];
  return found.filter(isWanted).sort((a, b) => a - b);
}

/**
 * What has left a folder of the server was moved or deleted there. Here it goes to the archive, since the history with a
 * customer is worth more than a tidy list; where it was moved to a folder that is read as well, it is found there.
 */
async function letGo(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
  path: string,
): Promise<void> {
  const there = new Set(await uidsOf(client, "1:*", () => true));
  const gone = account
    .all<{ id: string; server_uid: number }>(
      `SELECT id, server_uid FROM email_messages
       WHERE account_id = ? AND server_path = ? AND server_uid IS NOT NULL`,
      mailboxId,
      path,
    )
    .filter(({ server_uid }) => !there.has(server_uid));
  account.write((tx) => {
    for (const { id } of gone) {
      tx.run(
        `UPDATE email_messages SET server_path = NULL, server_uid = NULL, folder = iif(folder = 'inbox', 'archive', folder)
         WHERE id = ?`,
        id,
      );
    }
  });
}
