/**
 * Unread mail that has gone from the inbox on the server. Whoever has archived or deleted it on their phone has dealt with
 * it. What another program took away, or a former provider kept, nobody has seen yet: it stays in the inbox here.
 */
import type { ImapFlow } from "../ground/providers/mail-servers.ts";
import type { Account } from "../ground/store/account.ts";

interface Gone {
  id: string;
  header_id: string;
  isElsewhere: 0 | 1;
}

/** In one look. A mailbox that moves to another provider may leave thousands behind. */
const MOST_SOUGHT = 500;
/** Servers take lines of some length only. */
const AT_ONCE = 20;

/** Once all folders have been read: then it is known where each message lies, but for `unread`, such as the trash. */
export async function lookForGone(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
  unread: string[],
): Promise<void> {
  const gone = account.all<Gone>(
    `SELECT id, header_id, EXISTS (SELECT 1 FROM email_places WHERE message_id = m.id) AS isElsewhere
     FROM email_messages m INDEXED BY email_messages_gone
     WHERE account_id = ? AND is_gone = 1 ORDER BY rowid DESC LIMIT ${MOST_SOUGHT}`,
    mailboxId,
  );
  const left = gone.filter(({ isElsewhere }) => !isElsewhere);
  const found = new Set<string>();
  for (const path of left.length > 0 ? unread : []) {
    for (const id of await foundIn(client, path, left)) found.add(id);
  }
  account.write((tx) => {
    for (const { id, isElsewhere } of gone) {
      const isDone = isElsewhere || found.has(id);
      tx.run(
        `UPDATE email_messages SET is_gone = 0, folder = iif(? AND folder = 'inbox', 'archive', folder) WHERE id = ?`,
        isDone ? 1 : 0,
        id,
      );
    }
  });
}

async function foundIn(client: ImapFlow, path: string, messages: Gone[]): Promise<string[]> {
  const lock = await client.getMailboxLock(path, { readOnly: true }).catch((error) => {
    if (!client.usable) throw error;
  });
  if (!lock) return [];
  try {
    const found: string[] = [];
    for (let at = 0; at < messages.length; at += AT_ONCE) {
      const some = messages.slice(at, at + AT_ONCE);
      const or = some.map(({ header_id }) => ({ header: { "message-id": header_id } }));
      const uids = await client.search({ or }, { uid: true });
      if (!client.usable) throw new Error("The connection to the mail server broke off.");
      if (!uids || uids.length === 0) continue;
      const wanted = { uid: true, envelope: true };
      const there = await client.fetchAll(uids.join(","), wanted, { uid: true });
      const ids = new Set(there.map(({ envelope }) => envelope?.messageId));
      found.push(...some.filter(({ header_id }) => ids.has(header_id)).map(({ id }) => id));
    }
    return found;
  } finally {
    lock.release();
  }
}
