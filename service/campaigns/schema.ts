/** The tables of campaigns and of the Resend account. `forms/schema.ts` has those of forms. */
import { z } from "zod";
import { countWarning } from "../core/records/deletion-warnings.ts";
import { listOfMissing } from "../core/records/uses.ts";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../core/store/tables.ts";
import { jsonOf, oneOf } from "../core/store/values.ts";
import { audienceNames } from "./audience/names.ts";
import { updateDesigns } from "./migrate-designs.ts";
import { textMessages } from "./sending/provider-outage.ts";
import { addToOptOutLists } from "./unsubscribing/migrate-opt-outs.ts";

export const campaignMigrations: Migration[] = [
  {
    name: "campaigns:1",
    writtenAt: "2026-12-31T23:28",
    // The table `campaign_recipients` is older: `texts/schema.ts` creates it.
    run: `
      -- content, steps, ab_test_config, audience_filter, sending_window and totals are JSON.
      ${recordTable(
        "campaigns",
        `name TEXT NOT NULL,
         kind TEXT NOT NULL DEFAULT 'campaign',
         channel TEXT NOT NULL,
         status TEXT NOT NULL DEFAULT 'draft',
         send_mode TEXT NOT NULL DEFAULT 'now',
         enrolment_mode TEXT NOT NULL DEFAULT 'once',
         content TEXT NOT NULL DEFAULT '{}',
         steps TEXT NOT NULL DEFAULT '[]',
         ab_test_config TEXT,
         audience_filter TEXT,
         sending_window TEXT,
         scheduled_at TEXT,
         send_started_at TEXT,
         -- When all contacts of the audience were last added.
         enrolled_at TEXT,
         is_tracked INTEGER NOT NULL DEFAULT 0,
         problem TEXT,
         -- The counts of its recipients, until one of them changes.
         totals TEXT`,
      )}
      CREATE INDEX campaigns_listed ON campaigns (updated_at, kind, status, channel) WHERE deleted_at IS NULL;

      -- One row for each contact. If a message waits for them, the row has a due_at.
      ALTER TABLE campaign_recipients ADD COLUMN campaign_id TEXT;
      ALTER TABLE campaign_recipients ADD COLUMN contact_id TEXT;
      -- The email address or the end of the phone number, so that two contacts who share it get one message.
      ALTER TABLE campaign_recipients ADD COLUMN address TEXT;
      ALTER TABLE campaign_recipients ADD COLUMN status TEXT NOT NULL DEFAULT 'queued';
      ALTER TABLE campaign_recipients ADD COLUMN variant_id TEXT;
      ALTER TABLE campaign_recipients ADD COLUMN step_index INTEGER NOT NULL DEFAULT 0;
      -- The steps that they got or that were skipped, and the time of the last one.
      ALTER TABLE campaign_recipients ADD COLUMN done TEXT NOT NULL DEFAULT '[]';
      ALTER TABLE campaign_recipients ADD COLUMN last_at TEXT;
      ALTER TABLE campaign_recipients ADD COLUMN due_at TEXT;
      -- The contact's status when they were added.
      ALTER TABLE campaign_recipients ADD COLUMN joined_in TEXT;
      ${["sent", "delivered", "opened", "clicked", "bounced", "unsubscribed", "failed", "replied"]
        .map((what) => `ALTER TABLE campaign_recipients ADD COLUMN ${what}_at TEXT;`)
        .join("\n")}
      ALTER TABLE campaign_recipients ADD COLUMN open_count INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE campaign_recipients ADD COLUMN click_count INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE campaign_recipients ADD COLUMN failure_reason TEXT;
      CREATE UNIQUE INDEX campaign_recipients_contact ON campaign_recipients (campaign_id, contact_id);
      CREATE UNIQUE INDEX campaign_recipients_address ON campaign_recipients (campaign_id, address);
      CREATE INDEX campaign_recipients_due ON campaign_recipients (campaign_id, due_at) WHERE due_at IS NOT NULL;
      CREATE INDEX campaign_recipients_of ON campaign_recipients (contact_id);

      -- One row for each recipient and step.
      ${recordTable(
        "campaign_messages",
        `recipient_id TEXT NOT NULL,
         campaign_id TEXT NOT NULL,
         step_id TEXT NOT NULL,
         channel TEXT NOT NULL,
         domain TEXT,
         subject TEXT,
         -- Its id at the provider.
         outside_id TEXT,
         text_id TEXT,
         -- Null for a text that Twilio hasn't accepted yet.
         sent_at TEXT`,
      )}
      CREATE UNIQUE INDEX campaign_messages_step ON campaign_messages (recipient_id, step_id);
      CREATE INDEX campaign_messages_outside ON campaign_messages (outside_id);
      CREATE INDEX campaign_messages_text ON campaign_messages (text_id);
      CREATE INDEX campaign_messages_sent ON campaign_messages (channel, sent_at, domain);
      CREATE INDEX campaign_messages_campaign ON campaign_messages (campaign_id, sent_at);

      -- Emails on their way to Resend (sending/batches.ts).
      CREATE TABLE campaign_batches (
        id TEXT PRIMARY KEY,
        campaign_id TEXT NOT NULL,
        recipients TEXT NOT NULL,
        packed BLOB NOT NULL,
        created_at TEXT NOT NULL
      );
      CREATE INDEX campaign_batches_campaign ON campaign_batches (campaign_id);

      -- At most one row.
      ${recordTable(
        "resend_accounts",
        `from_email TEXT NOT NULL,
         from_name TEXT,
         api_key BLOB NOT NULL,
         -- As Resend last reported them.
         domains TEXT NOT NULL DEFAULT '[]',
         webhook TEXT,
         webhook_secret BLOB,
         last_error TEXT`,
      )}
    `,
  },
  {
    name: "campaigns:2",
    writtenAt: "2027-01-01T00:06",
    run: `
      -- For this email alone, because later steps of a series depend on it.
      ALTER TABLE campaign_messages ADD COLUMN opened_at TEXT;
      ALTER TABLE campaign_messages ADD COLUMN clicked_at TEXT;
      ALTER TABLE campaign_messages ADD COLUMN last_event TEXT;

      -- For the log of the whole account (domain/activity.ts), which skips thousands of entries of campaigns.
      CREATE INDEX activity_told ON activity (user_id, occurred_at)
        WHERE action NOT IN ('campaign_sent', 'campaign_opened', 'campaign_clicked', 'campaign_bounced', 'campaign_unsubscribed');
    `,
  },
  {
    name: "campaigns:forgotten-addresses",
    writtenAt: "2027-01-01T10:09",
    // Their contacts were deleted for good.
    run: "UPDATE campaign_recipients SET address = NULL WHERE contact_id IS NULL",
  },
  {
    name: "campaigns:series",
    writtenAt: "2027-01-01T10:47",
    run: `
      -- After a merge, a contact may be in a campaign twice, because the links in each sent email belong to its own
      -- row.
      DROP INDEX campaign_recipients_contact;
      CREATE INDEX campaign_recipients_contact ON campaign_recipients (campaign_id, contact_id);
      -- After this time they get nothing more, even if the steps change.
      ALTER TABLE campaign_recipients ADD COLUMN ended_at TEXT;
      UPDATE campaign_recipients SET ended_at = updated_at
        WHERE status IN ('failed', 'bounced', 'unsubscribed', 'cancelled') AND due_at IS NULL;
      -- This step counts as done, unless it is tried again.
      ALTER TABLE campaign_recipients ADD COLUMN failed_step TEXT;
      UPDATE campaign_recipients SET failed_step = (
          SELECT step_id FROM campaign_messages m WHERE m.recipient_id = campaign_recipients.id
            AND last_event = 'failed' ORDER BY sent_at DESC LIMIT 1)
        WHERE status = 'failed';
      ALTER TABLE campaigns ADD COLUMN known_steps TEXT;
      UPDATE campaigns SET known_steps = (SELECT json_group_array(value ->> '$.id') FROM json_each(steps))
        WHERE send_started_at IS NOT NULL;
    `,
  },
  {
    name: "campaigns:standing",
    writtenAt: "2027-01-01T10:51",
    // `stands_since`: since when the campaign can't send, because its provider can't be reached or refuses.
    // `written_at`: when the message of a planned campaign was last changed. It isn't sent while somebody is writing.
    run: `
      ALTER TABLE campaigns ADD COLUMN stands_since TEXT;
      ALTER TABLE campaigns ADD COLUMN written_at TEXT;
      -- The sender's domain, because these emails count for its daily limit before they are sent.
      ALTER TABLE campaign_batches ADD COLUMN domain TEXT;
      ALTER TABLE resend_accounts ADD COLUMN webhook_base TEXT;
    `,
  },
  {
    name: "campaigns:over",
    writtenAt: "2027-01-01T11:10",
    run: `
      ALTER TABLE campaigns ADD COLUMN is_over INTEGER NOT NULL DEFAULT 0;
      UPDATE campaigns SET is_over = 1 WHERE status = 'sent';
    `,
  },
  {
    name: "campaigns:unsubscribed",
    writtenAt: "2027-01-01T11:12",
    run: addToOptOutLists,
  },
  {
    name: "campaigns:audience-before",
    writtenAt: "2027-01-01T13:15",
    run: "ALTER TABLE campaigns ADD COLUMN audience_before TEXT",
  },
  {
    name: "campaigns:confirmed",
    writtenAt: "2027-01-01T18:55",
    run: "ALTER TABLE campaigns ADD COLUMN is_confirmed INTEGER NOT NULL DEFAULT 0",
  },
  {
    name: "campaigns:stopped-in",
    writtenAt: "2027-01-01T18:59",
    // The status before something that the campaign uses was deleted. It gets this status again when that is restored.
    run: "ALTER TABLE campaigns ADD COLUMN stopped_in TEXT",
  },
  {
    name: "campaigns:problem-codes",
    writtenAt: "2027-01-01T19:30",
    run: `
      -- The deleted tags and so on that its audience uses, as JSON (records/uses.ts).
      ALTER TABLE campaigns ADD COLUMN missing TEXT;
      ALTER TABLE campaigns ADD COLUMN problem_code TEXT;
      ALTER TABLE campaign_recipients ADD COLUMN problem_code TEXT;
    `,
  },
  {
    name: "campaigns:designs",
    writtenAt: "2027-01-02T01:06",
    run: updateDesigns,
  },
];

const RECORDS = { clients: {}, reset: "emptied", backup: "replaced", purged: true } as const;
const OWN = { clients: "hidden", reset: "emptied", backup: "none", purged: false } as const;

const object = (what: string) => jsonOf(z.looseObject({}), what);

export const campaignTables: Tables = {
  campaigns: {
    ...RECORDS,
    links: {},
    names: audienceNames,
    values: {
      kind: oneOf(["campaign", "newsletter"]),
      channel: oneOf(["email", "sms"]),
      status: oneOf(["draft", "scheduled", "sending", "paused", "sent", "failed", "archived"]),
      send_mode: oneOf(["now", "drip"]),
      enrolment_mode: oneOf(["once", "ongoing"]),
      content: object("a message"),
      steps: jsonOf(z.array(z.looseObject({})), "a list of steps"),
      known_steps: jsonOf(z.array(z.string()), "a list of steps"),
      ab_test_config: object("a test"),
      audience_filter: object("an audience"),
      audience_before: object("an audience"),
      missing: listOfMissing,
      sending_window: object("hours"),
      totals: object("counts"),
    },
  },
  // These rows survive when the campaign is deleted or an older backup is restored, so that nobody gets it twice.
  campaign_recipients: {
    ...RECORDS,
    backup: "added",
    links: {
      campaign_id: outlives("campaigns"),
      // Addresses of deleted contacts are only kept in the opt-out lists.
      contact_id: outlives("contacts", { says: ["address"] }),
      joined_in: outlives("contact_statuses"),
    },
    deletionWarning: countWarning(
      ["campaigns"],
      (ofThese) =>
        `SELECT count(*) AS n FROM campaign_recipients WHERE ${ofThese} AND due_at IS NOT NULL`,
      ["1 person gets no further messages of it.", "# people get no further messages of it."],
    ),
    messages: textMessages,
    values: { done: jsonOf(z.array(z.string()), "a list of steps") },
  },
  campaign_messages: {
    ...RECORDS,
    backup: "added",
    links: {
      recipient_id: goesWith("campaign_recipients"),
      campaign_id: outlives("campaigns"),
      text_id: outlives("sms_messages"),
    },
  },
  campaign_batches: { ...OWN, backup: "stays", links: { campaign_id: outlives("campaigns") } },
  resend_accounts: { ...OWN, reset: "kept", links: {} },
};
