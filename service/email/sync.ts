/**
 * Keeps a mailbox and its server equal. New mail comes first; what was there before follows from the newest back to the
 * oldest, a little at a time, so that a mailbox of any size can be used at once.
 */
import { type JobHandler, schedule, timeAfter } from "../jobs/jobs.ts";
import type { ImapFlow } from "../providers/mail-servers.ts";
import type { Service } from "../service.ts";
import { type Account, type Tx, update } from "../store/account.ts";
import { accessTo } from "./access.ts";
import { folderReader, type Place } from "./folder.ts";
import { type Mailbox, mailboxes } from "./mailboxes.ts";
import { sendReadMarks } from "./read-marks.ts";

const MINUTE = 60_000;
const EVERY = 5 * MINUTE;
/** After so many failures in a row it is tried no more rarely. */
const MOST_DOUBLINGS = 3;
const TIME_FOR_HISTORY = 30_000;

interface Synced {
  /** How many messages weren't known. */
  inserted: number;
  /** Older mail is still to be read. */
  hasMore: boolean;
}

/** Reads older mail until the time is up, at least one portion of each folder. */
export async function syncMailbox(
  service: Service,
  account: Account,
  mailbox: Mailbox,
  timeForHistory = 0,
): Promise<Synced> {
  const note = (fields: { last_sync_error: string | null; last_sync_at?: string }) =>
    account.write((tx) => update(tx, "email_accounts", mailbox.id, fields));
  try {
    const synced = await accessTo(service, account, mailbox, (client) =>
      readFolders(client, account, mailbox.id, timeForHistory),
    );
    note({ last_sync_at: account.now().toISOString(), last_sync_error: null });
    return synced;
  } catch (error) {
    note({ last_sync_error: (error as Error).message });
    throw error;
  }
}

async function readFolders(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
  timeForHistory: number,
): Promise<Synced> {
  const result: Synced = { inserted: 0, hasMore: false };
  await sendReadMarks(client, account, mailboxId);
  const until = performance.now() + timeForHistory;
  for (const place of await placesOf(client)) {
    const lock = await client.getMailboxLock(place.path, { readOnly: true });
    try {
      const reader = folderReader(client, account, mailboxId, place);
      result.inserted += await reader.news();
      do result.inserted += await reader.history();
      while (reader.hasHistory() && performance.now() < until);
      result.hasMore ||= reader.hasHistory();
    } finally {
      lock.release();
    }
  }
  return result;
}

/** The inbox, what was sent, and the archive, which some providers have only as one folder with everything. */
async function placesOf(client: ImapFlow): Promise<Place[]> {
  const list = await client.list();
  const pathOf = (use: string) => list.find(({ specialUse }) => specialUse === use)?.path;
  const places: [path: string | undefined, folder: Place["folder"]][] = [
    ["INBOX", "inbox"],
    [pathOf("\\Sent"), "sent"],
    [pathOf("\\Archive") ?? pathOf("\\All"), "archive"],
  ];
  return places.flatMap(([path, folder]) => (path ? [{ path, folder }] : []));
}

/** From then on the mailbox is looked at every few minutes. */
export function startSyncing(tx: Tx, mailboxId: string, dueAt: number = 0): void {
  schedule(tx, { kind: "email.sync", key: mailboxId, dueAt, payload: { id: mailboxId } });
}

const SOON = 10_000;

/** For what the server is to know before long. Asked often, it isn't put off each time. */
export function syncSoon(tx: Tx, mailboxId: string | undefined): void {
  const next = tx.get<{ due_at: string }>(
    "SELECT due_at FROM jobs WHERE kind = 'email.sync' AND key = ?",
    mailboxId,
  );
  if (mailboxId && next && next.due_at > timeAfter(tx.now, SOON)) startSyncing(tx, mailboxId, SOON);
}

interface Payload {
  id: string;
  failures?: number;
}

export const syncJob: JobHandler<Payload> = {
  async run({ service, account, payload: { id, failures = 0 } }) {
    const mailbox = mailboxes(account).find((one) => one.id === id);
    // It was disconnected.
    if (!mailbox) return;
    const next = (dueAt: number, failed = 0) => {
      const payload = { id, failures: failed };
      return (tx: Tx) => schedule(tx, { kind: "email.sync", key: id, dueAt, payload });
    };
    try {
      const { hasMore } = await syncMailbox(service, account, mailbox, TIME_FOR_HISTORY);
      return next(hasMore ? 0 : EVERY);
    } catch (error) {
      console.warn(`[email] ${mailbox.email_address}: ${(error as Error).message}`);
      const failed = Math.min(failures + 1, MOST_DOUBLINGS);
      return next(EVERY * 2 ** failed, failed);
    }
  },
};
