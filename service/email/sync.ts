/**
 * Keeps a mailbox and its server equal. New mail comes first; what was there before follows from the newest back to the
 * oldest, a little at a time, so that a mailbox of any size can be used at once.
 */
import { MINUTE_MS } from "../../domain/durations.ts";
import { noteHappening } from "../ground/identity/happenings.ts";
import { type JobHandler, schedule } from "../ground/jobs/jobs.ts";
import type { ImapFlow } from "../ground/providers/mail-servers.ts";
import { Refusal } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { type Account, type Tx, update } from "../ground/store/account.ts";
import { timeAfter } from "../ground/store/times.ts";
import { noteAsked } from "../sending/heard.ts";
import { accessTo } from "./access.ts";
import { mailReader } from "./fetch.ts";
import {
  AT_ONCE,
  hasOlder,
  isNeverRead,
  type OpenFolder,
  openFolder,
  type Reading,
  readNew,
  readOlder,
  retryUnreadable,
} from "./folder.ts";
import { type Folder, foldersWithUnread, forgetFolders, isUpToDate } from "./folder-state.ts";
import { foldersOf } from "./folders.ts";
import { lookForGone } from "./gone.ts";
import { type Mailbox, mailboxes, secretOf } from "./mailboxes.ts";
import { giveUpLost } from "./queue.ts";
import { sendReadMarks } from "./read-marks.ts";

const EVERY = 5 * MINUTE_MS;
/** After so many refused sign-ins in a row it is tried no more rarely. */
const MOST_DOUBLINGS = 3;
const TIME_FOR_HISTORY = 30_000;
/** At once, where the server breaks off. It takes three to find out the message that it can't read. */
const MOST_SIGN_INS = 9;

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
  const read = mailReader(service, account);
  const reading: Reading = { read, inserted: 0, atOnce: AT_ONCE, brokeOff: false };
  const until = timeForHistory && performance.now() + timeForHistory;
  for (let tries = 1; ; tries++) {
    reading.brokeOff = false;
    try {
      const hasMore = await accessTo(service, account, mailbox, (client) =>
        readFolders(client, account, mailbox.id, reading, until),
      );
      note({ last_sync_at: account.now().toISOString(), last_sync_error: null });
      return { inserted: reading.inserted, hasMore };
    } catch (error) {
      if (reading.brokeOff && tries < MOST_SIGN_INS) continue;
      const { message } = error as Error;
      note({ last_sync_error: message });
      if (!mailbox.last_sync_error) {
        const text = `${mailbox.email_address} can't be read: ${message}`;
        noteHappening(service, { kind: "mailbox", text, userId: account.id });
      }
      throw error;
    }
  }
}

/** Answers whether older mail is still to be read. */
async function readFolders(
  client: ImapFlow,
  account: Account,
  mailboxId: string,
  reading: Reading,
  until: number,
): Promise<boolean> {
  const { folders, dealtWith, folders_left_out } = await foldersOf(client);
  const paths = folders.map(({ path }) => path);
  account.write((tx) => {
    forgetFolders(tx, mailboxId, paths);
    update(tx, "email_accounts", mailboxId, { folders_left_out });
  });

  async function inFolder(folder: Folder, read: (open: OpenFolder) => Promise<void>) {
    const lock = await client.getMailboxLock(folder.path, { readOnly: true }).catch((error) => {
      // One of many that can't be opened doesn't keep the others from being read.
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
      await readNew(open, reading);
      // Whoever waits for new mail sees the latest of a mailbox that was just connected, and no more.
      if (hasOlder(open) && (until > 0 || isNeverRead(open))) await readOlder(open, reading, until);
      hasMore ||= hasOlder(open);
    });
  }
  // By now it is known where each message lies.
  if (!hasMore) await lookForGone(client, account, mailboxId, dealtWith);
  await sendReadMarks(client, account, mailboxId);
  for (const path of foldersWithUnread(account, mailboxId)) {
    const folder = folders.find((one) => one.path === path);
    // The server may hang up again: there is nothing left to be done.
    if (folder && client.usable) await inFolder(folder, (open) => retryUnreadable(open, reading));
  }
  return hasMore;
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
  async run({ service, account, job, payload: { id, failures = 0 } }) {
    const mailbox = mailboxes(account).find((one) => one.id === id);
    // It was disconnected, or its password has to be entered again; both start this anew.
    if (!mailbox || !secretOf(account, service.secrets, mailbox)) return;
    giveUpLost(account);
    const next = (dueAt: number, failed = 0) => {
      const payload = { id, failures: failed };
      return (tx: Tx) => schedule(tx, { kind: "email.sync", key: id, dueAt, payload });
    };
    // The mails wait on their server, and the page says why.
    const full = service.sizes.whyFull(account);
    if (full) {
      noteAsked(account, job, false);
      return (tx) => {
        update(tx, "email_accounts", id, { last_sync_error: full.message });
        next(EVERY)(tx);
      };
    }
    try {
      const { hasMore } = await syncMailbox(service, account, mailbox, TIME_FOR_HISTORY);
      noteAsked(account, job, true);
      return next(hasMore ? 0 : EVERY);
    } catch (error) {
      noteAsked(account, job, false);
      console.warn(`[email] ${mailbox.email_address}: ${(error as Error).message}`);
      // A computer without a network has one again sooner than a mailbox its password.
      const isRefused = error instanceof Refusal && Object(error.details).signInRefused;
      const failed = isRefused ? Math.min(failures + 1, MOST_DOUBLINGS) : 0;
      return next(EVERY * 2 ** failed, failed);
    }
  },
};
