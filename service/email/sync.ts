/**
 * Keeps mailboxes in sync with their servers. New emails come first. Older ones follow from the newest to the oldest,
 * in small portions, so that a mailbox of any size can be used at once.
 */
import { MINUTE_MS } from "../../domain/durations.ts";
import { addToAdminLog } from "../core/identity/admin-log.ts";
import { type JobHandler, schedule } from "../core/jobs/jobs.ts";
import type { ImapFlow } from "../core/providers/mail-servers.ts";
import { Refusal } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, type Tx, update } from "../core/store/account.ts";
import { timeAfter } from "../core/store/times.ts";
import { waitUntilFree, writeWhenFree } from "../core/store/wait-until-free.ts";
import { noteFetch } from "../sending/replies-fetched.ts";
import { mailReader } from "./fetch.ts";
import {
  BATCH_SIZE,
  hasOlder,
  isNeverRead,
  type OpenFolder,
  openFolder,
  type ReadProgress,
  readNew,
  readOlder,
  retryUnreadable,
} from "./folder.ts";
import {
  deleteOtherFolders,
  type Folder,
  foldersWithUnreadable,
  isUpToDate,
} from "./folder-state.ts";
import { foldersOf } from "./folders.ts";
import { type Mailbox, mailboxes, secretOf } from "./mailboxes.ts";
import { decideOnMissing } from "./missing-messages.ts";
import { failEmailsWithoutJob } from "./queue.ts";
import { sendReadMarks } from "./read-marks.ts";
import { withMailServer } from "./sign-in.ts";

const SYNC_EVERY_MS = 5 * MINUTE_MS;
/** Each refused sign-in doubles the time until the next try, up to this many times. */
const MAX_DOUBLINGS = 3;
const HISTORY_TIME_MS = 30_000;
/**
 * The limit for one sync, if the server closes connections. Three are needed to find a message that the server can't
 * read.
 */
const MAX_CONNECTIONS = 9;

interface SyncResult {
  inserted: number;
  hasMore: boolean;
}

/** Reads older emails until the time is up, at least one portion of each folder. */
export async function syncMailbox(
  service: Service,
  account: Account,
  mailbox: Mailbox,
  timeForHistory = 0,
): Promise<SyncResult> {
  const saveResult = (fields: { last_sync_error: string | null; last_sync_at?: string }) =>
    writeWhenFree(account, (tx) => update(tx, "email_accounts", mailbox.id, fields));
  const read = mailReader(service, account);
  const progress: ReadProgress = {
    read,
    assertRoom() {
      const full = service.sizes.whyFull(account);
      if (full) throw full;
    },
    inserted: 0,
    batchSize: BATCH_SIZE,
    hasBrokenOff: false,
  };
  const until = timeForHistory && performance.now() + timeForHistory;
  for (let tries = 1; ; tries++) {
    progress.hasBrokenOff = false;
    try {
      const hasMore = await withMailServer(service, account, mailbox, (client) =>
        readFolders(client, account, mailbox.id, progress, until),
      );
      await saveResult({ last_sync_at: account.now().toISOString(), last_sync_error: null });
      return { inserted: progress.inserted, hasMore };
    } catch (error) {
      if (progress.hasBrokenOff && tries < MAX_CONNECTIONS) continue;
      const { message } = error as Error;
      await saveResult({ last_sync_error: message });
      if (!mailbox.last_sync_error) {
        const text = `${mailbox.email_address} can't be read: ${message}`;
        addToAdminLog(service, { kind: "mailbox", text, userId: account.id });
      }
      throw error;
    }
  }
}

/** Returns whether there are older emails to read. */
async function readFolders(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
  progress: ReadProgress,
  until: number,
): Promise<boolean> {
  const { folders, junkAndTrash, folders_left_out } = await foldersOf(client);
  const paths = folders.map(({ path }) => path);
  await writeWhenFree(account, (tx) => {
    deleteOtherFolders(tx, mailboxId, paths);
    update(tx, "email_accounts", mailboxId, { folders_left_out });
  });

  async function inFolder(folder: Folder, read: (open: OpenFolder) => Promise<void>) {
    const lock = await client.getMailboxLock(folder.path, { readOnly: true }).catch((error) => {
      // If one folder can't be opened, the others are still read.
      if (folder.folder === "inbox" || !client.usable) throw error;
    });
    if (!lock) return;
    try {
      await read(await openFolder(client, account, mailboxId, folder));
    } finally {
      lock.release();
    }
  }

  let hasMore = false;
  for (const folder of folders) {
    if (isUpToDate(account, mailboxId, folder)) continue;
    await inFolder(folder, async (open) => {
      await readNew(open, progress);
      // If the user waits for new emails, read only the latest ones of a new mailbox.
      if (hasOlder(open) && (until > 0 || isNeverRead(open)))
        await readOlder(open, progress, until);
      hasMore ||= hasOlder(open);
    });
  }
  if (!hasMore) await decideOnMissing(client, account, mailboxId, junkAndTrash);
  await sendReadMarks(client, account, mailboxId);
  for (const path of foldersWithUnreadable(account, mailboxId)) {
    const folder = folders.find((candidate) => candidate.path === path);
    // This comes last, because the server may close the connection again.
    if (folder && client.usable) await inFolder(folder, (open) => retryUnreadable(open, progress));
  }
  return hasMore;
}

export function startSyncing(tx: Tx, mailboxId: string, dueAt: number = 0): void {
  schedule(tx, { kind: "email.sync", key: mailboxId, dueAt, payload: { id: mailboxId } });
}

const SOON_MS = 10_000;

/**
 * Plans a sync within seconds, so that the server gets a change soon. If it is called often, the sync isn't postponed.
 */
export function syncSoon(tx: Tx, mailboxId: string | undefined): void {
  const next = tx.get<{ due_at: string }>(
    "SELECT due_at FROM jobs WHERE kind = 'email.sync' AND key = ?",
    mailboxId,
  );
  if (mailboxId && next && next.due_at > timeAfter(tx.now, SOON_MS))
    startSyncing(tx, mailboxId, SOON_MS);
}

interface Payload {
  id: string;
  failures?: number;
}

export const syncJob: JobHandler<Payload> = {
  async run({ service, account, job, payload: { id, failures = 0 } }) {
    const mailbox = mailboxes(account).find((candidate) => candidate.id === id);
    // If the mailbox was disconnected or its password has to be entered again, no job is planned. Connecting it starts
    // a new one.
    if (!mailbox || !secretOf(account, service.secrets, mailbox)) return;
    failEmailsWithoutJob(account);
    const next = (dueAt: number, failed = 0) => {
      const payload = { id, failures: failed };
      return (tx: Tx) => schedule(tx, { kind: "email.sync", key: id, dueAt, payload });
    };
    try {
      const { hasMore } = await syncMailbox(service, account, mailbox, HISTORY_TIME_MS);
      await waitUntilFree(account);
      noteFetch(account, job, true);
      return next(hasMore ? 0 : SYNC_EVERY_MS);
    } catch (error) {
      await waitUntilFree(account);
      noteFetch(account, job, false);
      console.warn(`[email] ${mailbox.email_address}: ${(error as Error).message}`);
      // A lost network is usually back soon, but a refused password isn't, so only this one makes the next try later.
      const isRefused = error instanceof Refusal && Object(error.details).signInRefused;
      const failed = isRefused ? Math.min(failures + 1, MAX_DOUBLINGS) : 0;
      return next(SYNC_EVERY_MS * 2 ** failed, failed);
    }
  },
};
