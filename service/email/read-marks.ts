/** Which messages are read, on the server and here. */
import type { ImapFlow } from "../providers/mail-servers.ts";
import type { Account, Tx } from "../store/account.ts";

interface Mark {
  id: string;
  is_read: 0 | 1;
  server_path: string;
  server_uid: number;
}

/** Tells the server what the user has read or marked unread here. */
export async function sendReadMarks(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
): Promise<void> {
  const marks = account.all<Mark>(
    `SELECT id, is_read, server_path, server_uid FROM email_messages
     WHERE account_id = ? AND server_path IS NOT NULL AND server_uid IS NOT NULL AND seen_waits = 1`,
    mailboxId,
  );
  for (const [path, inFolder] of Map.groupBy(marks, (mark) => mark.server_path)) {
    const lock = await client.getMailboxLock(path).catch((error) => {
      if (!client.usable) throw error;
    });
    if (!lock) continue;
    try {
      for (const [isRead, some] of Map.groupBy(inFolder, (mark) => mark.is_read)) {
        const uids = some.map((mark) => mark.server_uid).join(",");
        const turn = isRead ? client.messageFlagsAdd : client.messageFlagsRemove;
        await turn.call(client, uids, ["\\Seen"], { uid: true });
      }
    } finally {
      lock.release();
    }
    account.write((tx) => {
      for (const { id, is_read } of inFolder) {
        // Unless the user has changed their mind meanwhile.
        tx.run(
          "UPDATE email_messages SET seen_waits = 0 WHERE id = ? AND is_read = ?",
          id,
          is_read,
        );
      }
    });
  }
}

const WITHOUT_HISTORY = 500;

/** Takes over what was read or marked unread elsewhere, since the state of the folder that `since` names. */
export async function takeReadMarks(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
  since: string | null,
): Promise<void> {
  const server = client.mailbox;
  if (!server || server.exists === 0) return;
  const { path, highestModseq, exists } = server;
  if (highestModseq && since === highestModseq.toString()) return;
  const wanted = { uid: true, flags: true };
  // Some servers don't know what has changed: there the newest messages are asked for.
  const found =
    highestModseq && since
      ? await client.fetchAll("1:*", wanted, { uid: true, changedSince: BigInt(since) })
      : await client.fetchAll(`${Math.max(1, exists - WITHOUT_HISTORY + 1)}:*`, wanted);
  account.write((tx) => {
    for (const { uid, flags } of found) {
      mark(tx, [mailboxId, path, uid], flags?.has("\\Seen") ?? false);
    }
  });
}

function mark(tx: Tx, place: [account: string, path: string, uid: number], isRead: boolean): void {
  tx.run(
    `UPDATE email_messages SET is_read = ?1 WHERE account_id = ?2 AND server_path = ?3 AND server_uid = ?4
       AND is_read <> ?1 AND seen_waits = 0 AND direction = 'inbound'`,
    isRead,
    ...place,
  );
}
