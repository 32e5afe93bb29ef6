/** Keeps the read marks here and on the server the same. */
import type { ImapFlow } from "../core/providers/mail-servers.ts";
import type { Account } from "../core/store/account.ts";
import { writeInChunks } from "../core/store/chunks.ts";
import { type FolderNumbering, hasSameNumbering, takeReadMark } from "./positions.ts";

interface Mark extends FolderNumbering {
  id: string;
  is_read: 0 | 1;
  uid: number;
}

/** If a message isn't at its known position, this is tried again later. */
export async function sendReadMarks(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
): Promise<void> {
  const marks = account.all<Mark>(
    `SELECT m.id, m.is_read, f.path, f.uid_validity, p.uid
     FROM email_messages m JOIN email_places p ON p.message_id = m.id JOIN email_folders f ON f.id = p.folder_id
     WHERE m.account_id = ? AND m.seen_waits = 1 AND p.uid IS NOT NULL`,
    mailboxId,
  );
  const notFound = new Set<string>();
  for (const [path, inFolder] of Map.groupBy(marks, (mark) => mark.path)) {
    const lock = await client.getMailboxLock(path).catch((error) => {
      if (!client.usable) throw error;
    });
    try {
      const isSame = lock && hasSameNumbering(client, inFolder[0] as Mark);
      const existingUids = isSame ? await setFlags(client, inFolder) : new Set();
      for (const { id, uid } of inFolder) if (!existingUids.has(uid)) notFound.add(id);
    } finally {
      lock?.release();
    }
  }
  const sentMarks = marks.filter(({ id }) => !notFound.has(id));
  await writeInChunks(account, sentMarks, (tx, batch) => {
    for (const { id, is_read } of batch) {
      // The user may have changed the mark again meanwhile.
      tx.run("UPDATE email_messages SET seen_waits = 0 WHERE id = ? AND is_read = ?", id, is_read);
    }
  });
}

/** Returns the numbers of the messages that are still in the open folder. */
async function setFlags(client: ImapFlow, marks: Mark[]): Promise<Set<number>> {
  const existingUids = new Set<number>();
  // Servers only accept lines up to some length.
  const portions = Map.groupBy(
    marks,
    (mark, index) => mark.is_read + 2 * Math.floor(index / 1_000),
  );
  for (const batch of portions.values()) {
    const isRead = batch[0]?.is_read;
    const uids = batch.map((mark) => mark.uid).join(",");
    const changeFlags = isRead ? client.messageFlagsAdd : client.messageFlagsRemove;
    await changeFlags.call(client, uids, ["\\Seen"], { uid: true });
    for (const { uid } of await client.fetchAll(uids, { uid: true }, { uid: true }))
      existingUids.add(uid);
  }
  return existingUids;
}

const NEWEST_MESSAGES = 500;

/** Takes over read marks that were changed in other programs. `since` is the last known state of the open folder. */
export async function takeReadMarks(
  client: ImapFlow,
  account: Account,
  folder_id: string,
  since: string | null,
): Promise<void> {
  const server = client.mailbox;
  if (!server) throw new Error("The connection to the mail server broke off.");
  if (server.exists === 0) return;
  const { highestModseq, exists } = server;
  if (highestModseq && since === highestModseq.toString()) return;
  const wanted = { uid: true, flags: true };
  // Some servers don't number their changes, or have lost count. Then the marks of the newest messages are read.
  const found =
    highestModseq && since && BigInt(since) < highestModseq
      ? await client.fetchAll("1:*", wanted, { uid: true, changedSince: BigInt(since) })
      : await client.fetchAll(`${Math.max(1, exists - NEWEST_MESSAGES + 1)}:*`, wanted);
  await writeInChunks(account, found, (tx, batch) => {
    for (const { uid, flags } of batch) {
      takeReadMark(tx, { folder_id, uid }, flags?.has("\\Seen") ?? false);
    }
  });
}
