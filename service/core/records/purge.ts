/**
 * Removes deleted records for good after 30 days, with all rows that belong to them. Runs each day. Also removes events that
 * a listener couldn't handle in all that time, because they contain copies of records.
 */
import { setImmediate } from "node:timers/promises";
import { DAY_MS } from "../../../domain/durations.ts";
import type { Area } from "../area.ts";
import { sweepFiles } from "../files/store.ts";
import { type CountedDay, fromOldCount, passedSince, withToday } from "../jobs/counted-days.ts";
import { type JobHandler, schedule } from "../jobs/jobs.ts";
import type { Account, Tx } from "../store/account.ts";
import { writeInChunks } from "../store/chunks.ts";
import type { Db } from "../store/sqlite.ts";
import { linksTo, tablesWhere } from "../store/tables.ts";
import { purgingUntil } from "./lifecycle.ts";
import { unlinkDeleted, unlinkMostDeleted, unlinkRules } from "./unlink-deleted.ts";

const DAYS_KEPT = 30;
/** Few, because one contact may have thousands of lines in the log. */
const BATCH_SIZE = 20;

/**
 * Indexes that find deleted rows, and rows that link to them, without reading whole tables. A released migration, so never
 * change it.
 */
const INDEXES = `
  ${[
    "contact_addresses contact_tags contact_consents contact_photos company_addresses company_tags",
    "custom_field_values deals deal_tags tasks task_series notes record_files time_entries",
    "bookings booking_messages sms_messages sms_media calls ai_calls called_people missed_call_texts",
    "invoices quotes credit_notes invoice_payments invoice_reminders document_mails",
    "campaign_recipients campaign_messages form_submissions workflow_runs",
    "signing_requests signing_signers signing_events signing_mails",
  ]
    .flatMap((tables) => tables.split(" "))
    .map((t) => `CREATE INDEX ${t}_deleted ON ${t} (deleted_at) WHERE deleted_at IS NOT NULL;`)
    .join("\n")}
  CREATE INDEX workflow_runs_about ON workflow_runs (entity_id);
  CREATE INDEX called_people_contact ON called_people (contact_id);
  CREATE INDEX booking_messages_text ON booking_messages (text_id);
  CREATE INDEX booking_messages_email ON booking_messages (email_id);
  CREATE INDEX document_mails_invoice ON document_mails (invoice_id);
`;

interface PurgeDay extends CountedDay {
  /** The newest `deleted_at` on that day. All rows with an older one were deleted by then. */
  newest: string;
}

export const purging: Area = {
  migrations: [
    {
      name: "purge:1",
      writtenAt: "2026-12-31",
      // Adds the first job. Each run schedules the next one.
      run: `INSERT INTO jobs (id, kind, key, due_at, payload, created_at)
            VALUES ('purge', 'purge', '', '', '{}', '')`,
    },
    { name: "purge:found", writtenAt: "2027-01-01T11:15", run: INDEXES },
    {
      name: "purge:events",
      writtenAt: "2027-01-01T12:15",
      // Thousands of events may be waiting when a contact is merged or removed.
      run: "CREATE INDEX events_about ON events (entity_id)",
    },
  ],
  jobs: {
    purge: {
      async run({ account, payload }) {
        const now = account.now();
        // Older versions stored the days as `seen`.
        const seen = payload.seen?.map((newest) => ({ newest, ...fromOldCount(now, 1) }));
        const before = payload.days ?? seen ?? [];
        const days = withToday(before, now, { newest: newestDeletion(account) });
        const outdated = days.filter((_, at) => passedSince(days, at) >= DAYS_KEPT);
        await purge(account, outdated.at(-1)?.newest ?? "");
        const kept = { days: days.slice(outdated.length) };
        return (tx) => schedule(tx, { kind: "purge", key: "", dueAt: DAY_MS, payload: kept });
      },
    } satisfies JobHandler<{ days?: PurgeDay[]; seen?: string[] }>,
  },
};

/** Removes all records for good that were deleted until the given time. */
export async function purge(account: Account, until: string): Promise<void> {
  await removeOld(account, "events", until, "created_at");
  purgingUntil.set(account.id, until);
  try {
    // Starts with the last tables, because their rows belong to those of earlier ones. Otherwise thousands would be deleted
    // at once.
    for (const table of tablesWhere(account.tables, (choice) => choice.purged).reverse()) {
      await removeOld(account, table, until);
    }
  } finally {
    purgingUntil.delete(account.id);
  }
  await sweepFiles(account);
}

/** Counts the records that were deleted until the given time. */
export const purgeable = (account: Account, until: string): number =>
  tablesWhere(account.tables, (choice) => choice.purged)
    .map(
      (table) =>
        account.get<{ count: number }>(
          `SELECT count(*) AS count FROM ${table} WHERE deleted_at <= ?`,
          until,
        )?.count ?? 0,
    )
    .reduce((sum, count) => sum + count, 0);

async function removeOld(
  account: Account,
  table: string,
  until: string,
  time = "deleted_at",
): Promise<void> {
  const old = account.all<{ id: string }>(`SELECT id FROM ${table} WHERE ${time} <= ?`, until);
  const ids = old.map(({ id }) => id);
  /** Returns those that are still deleted, because some may have been restored meanwhile. */
  const stillDeleted = (db: Db, some: string[]) =>
    db
      .all<{ id: string }>(
        `SELECT id FROM ${table} WHERE id IN (SELECT value FROM json_each(?)) AND +${time} <= ?`,
        JSON.stringify(some),
        until,
      )
      .map(({ id }) => id);
  const rules = linksTo(account.tables, table).length > 0 ? unlinkRules(account, table) : [];
  const size = rules.length > 0 ? BATCH_SIZE : ids.length;
  for (let at = 0; at < ids.length; at += size) {
    const batch = ids.slice(at, at + size);
    await unlinkMostDeleted(account, rules, (db) => stillDeleted(db, batch));
    await setImmediate();
    const removeRows = (tx: Tx, chunk: string[]) => {
      const gone = stillDeleted(tx, chunk);
      unlinkDeleted(tx, rules, gone);
      tx.run(
        `DELETE FROM ${table} WHERE id IN (SELECT value FROM json_each(?))`,
        JSON.stringify(gone),
      );
    };
    await writeInChunks(account, batch, removeRows, rules.length > 0 ? BATCH_SIZE : undefined);
    await setImmediate();
  }
}

function newestDeletion(db: Db): string {
  const row = db.get<{ value: string }>("SELECT value FROM meta WHERE key = 'deletion_stamp'");
  return row?.value ?? "";
}
