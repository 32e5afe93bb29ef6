/**
 * Decides about unread emails that are no longer in the inbox on the server. If the user has moved one there, it goes
 * to the archive here. If it is nowhere on the server, another program or a former provider has removed it, and nobody
 * has read it. So it stays in the inbox.
 */
import type { ImapFlow } from "../core/providers/mail-servers.ts";
import type { Account } from "../core/store/account.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";

interface MissingMessage {
  id: string;
  header_id: string;
  isElsewhere: 0 | 1;
}

/** The limit for one sync. When a mailbox moves to another provider, there may be thousands. */
const MAX_MESSAGES = 500;
/** Servers only accept lines up to some length. */
const BATCH_SIZE = 20;

/**
 * Call this after all folders have been read, when the positions of all messages are known. The `otherFolders`, such as
 * the trash, aren't read, but searched here.
 */
export async function decideOnMissing(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
  otherFolders: string[],
): Promise<void> {
  const missing = account.all<MissingMessage>(
    `SELECT id, header_id, EXISTS (SELECT 1 FROM email_places WHERE message_id = m.id) AS isElsewhere
     FROM email_messages m INDEXED BY email_messages_gone
     WHERE account_id = ? AND is_gone = 1 ORDER BY rowid DESC LIMIT ${MAX_MESSAGES}`,
    mailboxId,
  );
  const withoutPosition = missing.filter(({ isElsewhere }) => !isElsewhere);
  const found = new Set<string>();
  for (const path of withoutPosition.length > 0 ? otherFolders : []) {
    for (const id of await idsFoundIn(client, path, withoutPosition)) found.add(id);
  }
  await writeWhenFree(account, (tx) => {
    for (const { id, isElsewhere } of missing) {
      const isDone = isElsewhere || found.has(id);
      tx.run(
        `UPDATE email_messages SET is_gone = 0, folder = iif(? AND folder = 'inbox', 'archive', folder) WHERE id = ?`,
        isDone ? 1 : 0,
        id,
      );
    }
  });
}

async function idsFoundIn(
  client: ImapFlow,
  path: string,
  messages: MissingMessage[],
): Promise<string[]> {
  const lock = await client.getMailboxLock(path, { readOnly: true }).catch((error) => {
    if (!client.usable) throw error;
  });
  if (!lock) return [];
  try {
    const found: string[] = [];
    for (let start = 0; start < messages.length; start += BATCH_SIZE) {
      const batch = messages.slice(start, start + BATCH_SIZE);
      const or = batch.map(({ header_id }) => ({ header: { "message-id": header_id } }));
      const uids = await client.search({ or }, { uid: true });
      if (!client.usable) throw new Error("The connection to the mail server broke off.");
      if (!uids || uids.length === 0) continue;
      const wanted = { uid: true, envelope: true };
      const existing = await client.fetchAll(uids.join(","), wanted, { uid: true });
      const ids = new Set(existing.map(({ envelope }) => envelope?.messageId));
      found.push(...batch.filter(({ header_id }) => ids.has(header_id)).map(({ id }) => id));
    }
    return found;
  } finally {
    lock.release();
  }
}
