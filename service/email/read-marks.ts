/** Which messages are read, on the server and here. */
import type { ImapFlow } from "../ground/providers/mail-servers.ts";
import type { Account } from "../ground/store/account.ts";
import { inParts } from "../ground/store/parts.ts";
import { isNumberedAs, type Numbered, takeMark } from "./places.ts";

interface Mark extends Numbered {
  id: string;
  is_read: 0 | 1;
  uid: number;
}

/**
 * Tells the server what the user has read or marked unread here. What isn't found where it was is told when it is known
 * where it lies.
 */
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
  const untold = new Set<string>();
  for (const [path, inFolder] of Map.groupBy(marks, (mark) => mark.path)) {
    const lock = await client.getMailboxLock(path).catch((error) => {
      if (!client.usable) throw error;
    });
    try {
      const isSame = lock && isNumberedAs(client, inFolder[0] as Mark);
      const there = isSame ? await tell(client, inFolder) : new Set();
      for (const { id, uid } of inFolder) if (!there.has(uid)) untold.add(id);
    } finally {
      lock?.release();
    }
  }
  const told = marks.filter(({ id }) => !untold.has(id));
  await inParts(account, told, (tx, some) => {
    for (const { id, is_read } of some) {
      // Unless the user has changed their mind meanwhile.
      tx.run("UPDATE email_messages SET seen_waits = 0 WHERE id = ? AND is_read = ?", id, is_read);
    }
  });
}

/** Answers which of them the open folder still has. */
async function tell(client: ImapFlow, marks: Mark[]): Promise<Set<number>> {
  const there = new Set<number>();
  // Servers take lines of some length only.
  const portions = Map.groupBy(
    marks,
    (mark, place) => mark.is_read + 2 * Math.floor(place / 1_000),
  );
  for (const some of portions.values()) {
    const isRead = some[0]?.is_read;
    const uids = some.map((mark) => mark.uid).join(",");
    const turn = isRead ? client.messageFlagsAdd : client.messageFlagsRemove;
    await turn.call(client, uids, ["\\Seen"], { uid: true });
    for (const { uid } of await client.fetchAll(uids, { uid: true }, { uid: true })) there.add(uid);
  }
  return there;
}

const WITHOUT_HISTORY = 500;

/** Takes over what was read or marked unread elsewhere, since the state of the open folder that `since` names. */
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
  // Some servers don't know what has changed, or have lost count: there the newest messages are asked for.
  const found =
    highestModseq && since && BigInt(since) < highestModseq
      ? await client.fetchAll("1:*", wanted, { uid: true, changedSince: BigInt(since) })
      : await client.fetchAll(`${Math.max(1, exists - WITHOUT_HISTORY + 1)}:*`, wanted);
  await inParts(account, found, (tx, some) => {
    for (const { uid, flags } of some) {
      takeMark(tx, { folder_id, uid }, flags?.has("\\Seen") ?? false);
    }
  });
}
