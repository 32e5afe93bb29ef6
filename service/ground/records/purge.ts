/**
 * What an account forgets by itself, each day. Deleted records can be restored for 30 days; then they are gone for good,
 * with all that only they had, and so is what was removed from others. So are events that some listener could not be told
 * of in all that time, since they carry copies of records.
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
import { goingForGood } from "./lifecycle.ts";
import { letGo, letGoOfMany, waysToLetGo } from "./unlink-deleted.ts";

const DAYS_KEPT = 30;
/** One contact may have thousands of lines in the log. */
const RECORDS_AT_ONCE = 20;

/** What was deleted is found without a look at all the rest; and so is what names it. */
const FOUND = `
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

interface Seen extends CountedDay {
  /** The last thing that had been deleted then. All that was deleted before it lay there already. */
  newest: string;
}

export const purging: Area = {
  migrations: [
    {
      name: "purge:1",
      writtenAt: "2026-12-31",
      // From then on it schedules itself.
      run: `INSERT INTO jobs (id, kind, key, due_at, payload, created_at)
            VALUES ('purge', 'purge', '', '', '{}', '')`,
    },
    { name: "purge:found", writtenAt: "2027-01-01T11:15", run: FOUND },
    {
      name: "purge:events",
      writtenAt: "2027-01-01T12:15",
      // Thousands may wait to be heard when somebody is merged or goes for good.
      run: "CREATE INDEX events_about ON events (entity_id)",
    },
  ],
  jobs: {
    purge: {
      async run({ account, payload }) {
        const now = account.now();
        // So older versions kept them.
        const seen = payload.seen?.map((newest) => ({ newest, ...fromOldCount(now, 1) }));
        const before = payload.days ?? seen ?? [];
        const days = withToday(before, now, { newest: newestDeletion(account) });
        const outdated = days.filter((_, at) => passedSince(days, at) >= DAYS_KEPT);
        await purge(account, outdated.at(-1)?.newest ?? "");
        const kept = { days: days.slice(outdated.length) };
        return (tx) => schedule(tx, { kind: "purge", key: "", dueAt: DAY_MS, payload: kept });
      },
    } satisfies JobHandler<{ days?: Seen[]; seen?: string[] }>,
  },
};

/** Takes away for good what was deleted until a time. */
export async function purge(account: Account, until: string): Promise<void> {
  await forget(account, "events", until, "created_at");
  goingForGood.set(account.id, until);
  try {
    // Parts stand behind what they go with. Taken along by it, they would all go in one go.
    for (const table of tablesWhere(account.tables, (choice) => choice.purged).reverse()) {
      await forget(account, table, until);
    }
  } finally {
    goingForGood.delete(account.id);
  }
  await sweepFiles(account);
}

/** How many deleted records there are from until a time. */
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

async function forget(
  account: Account,
  table: string,
  until: string,
  time = "deleted_at",
): Promise<void> {
  const old = account.all<{ id: string }>(`SELECT id FROM ${table} WHERE ${time} <= ?`, until);
  const ids = old.map(({ id }) => id);
  /** Some may have come back meanwhile. */
  const still = (db: Db, some: string[]) =>
    db
      .all<{ id: string }>(
        `SELECT id FROM ${table} WHERE id IN (SELECT value FROM json_each(?)) AND +${time} <= ?`,
        JSON.stringify(some),
        until,
      )
      .map(({ id }) => id);
  const ways = linksTo(account.tables, table).length > 0 ? waysToLetGo(account, table) : [];
  const most = ways.length > 0 ? RECORDS_AT_ONCE : ids.length;
  for (let at = 0; at < ids.length; at += most) {
    const some = ids.slice(at, at + most);
    await letGoOfMany(account, ways, (db) => still(db, some));
    await setImmediate();
    const goForGood = (tx: Tx, few: string[]) => {
      const gone = still(tx, few);
      letGo(tx, ways, gone);
      tx.run(
        `DELETE FROM ${table} WHERE id IN (SELECT value FROM json_each(?))`,
        JSON.stringify(gone),
      );
    };
    await writeInChunks(account, some, goForGood, ways.length > 0 ? RECORDS_AT_ONCE : undefined);
    await setImmediate();
  }
}

function newestDeletion(db: Db): string {
  const row = db.get<{ value: string }>("SELECT value FROM meta WHERE key = 'deletion_stamp'");
  return row?.value ?? "";
}
