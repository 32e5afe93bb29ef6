/** Adds contacts to a campaign, each only once, even if its audience is read several times. */

import { setImmediate } from "node:timers/promises";
import type { AudienceFilter } from "../../../domain/api/campaigns/audience.ts";
import { type Account, type Tx, update } from "../../core/store/account.ts";
import { writeInChunks } from "../../core/store/chunks.ts";
import { newId } from "../../core/store/new-id.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { firstChannel, variantsOf } from "../sending/steps.ts";
import { resetTotals } from "../totals.ts";
import { contactSpans, reachableContacts } from "./reach.ts";

interface NewRecipient {
  id: string;
  address: string;
}

const READ_AGAIN_AFTER_MS = 5 * 60_000;

/** The audience of an ongoing campaign is read again every few minutes. */
export function needsEnrolling(
  { enrolled_at, enrolment_mode, is_over }: SentCampaign,
  now: number,
): boolean {
  if (is_over) return false;
  if (!enrolled_at) return true;
  // `enrolled_at` is in the future if it was written while the clock was ahead.
  return (
    enrolment_mode === "ongoing" && Math.abs(now - Date.parse(enrolled_at)) >= READ_AGAIN_AFTER_MS
  );
}

/** Returns false if the campaign was paused or changed meanwhile. */
export async function enrol(account: Account, campaign: SentCampaign): Promise<boolean> {
  const { id, updated_at } = campaign;
  const isUnchanged = (db: Db) => {
    const present = findCampaign(db, id);
    return present?.status === "sending" && present.updated_at === updated_at;
  };
  for (const among of contactSpans(account)) {
    const people = findNewRecipients(account, campaign, campaign.audience_filter ?? {}, among);
    await writeInChunks(account, people, (tx, chunk) => {
      if (isUnchanged(tx)) addRecipients(tx, campaign, chunk);
    });
    await setImmediate();
  }
  return account.write(
    (tx) => isUnchanged(tx) && update(tx, "campaigns", id, { enrolled_at: tx.now }),
  );
}

export function enrolContacts(tx: Tx, campaign: SentCampaign, include_contacts: string[]): void {
  addRecipients(tx, campaign, findNewRecipients(tx, campaign, { include_contacts }));
}

function findNewRecipients(
  db: Db,
  campaign: SentCampaign,
  filter: AudienceFilter,
  among?: string,
): NewRecipient[] {
  const { id } = campaign;
  const { sql, values } = reachableContacts(db, filter, firstChannel(campaign), among);
  const isNew = (known: string) =>
    `NOT EXISTS (SELECT 1 FROM campaign_recipients WHERE campaign_id = ? AND ${known})`;
  return db.all<NewRecipient>(
    `SELECT min(id) AS id, address FROM (${sql}) one
     WHERE ${isNew("contact_id = one.id")} AND ${isNew("address = one.address")}
     GROUP BY address ORDER BY id`,
    ...values,
    id,
    id,
  );
}

function addRecipients(tx: Tx, campaign: SentCampaign, people: NewRecipient[]): void {
  const { id } = campaign;
  const variants = variantsOf(campaign);
  let { count } = tx.get<{ count: number }>(
    "SELECT count(*) AS count FROM campaign_recipients WHERE campaign_id = ?",
    id,
  ) as { count: number };
  for (const person of people) {
    const variant = variants[count++ % variants.length];
    tx.run(
      `INSERT OR IGNORE INTO campaign_recipients
         (id, user_id, created_at, updated_at, campaign_id, contact_id, address, variant_id, due_at, joined_in)
       VALUES (?1, ?2, ?3, ?3, ?4, ?5, ?6, ?7, ?3, (SELECT status_id FROM contacts WHERE id = ?5))`,
      newId(),
      tx.userId,
      tx.now,
      id,
      person.id,
      person.address,
      variant?.id,
    );
  }
  resetTotals(tx, id);
}
