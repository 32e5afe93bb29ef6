/** Takes people into a campaign: each once, however often its audience is worked out. */
import { randomUUIDv7 } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import type { AudienceFilter } from "../../../domain/api/campaigns/audience.ts";
import { type Account, type Tx, update } from "../../ground/store/account.ts";
import { inParts } from "../../ground/store/parts.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { firstChannel, variantsOf } from "../sending/steps.ts";
import { countAnew } from "../totals.ts";
import { reached, spans } from "./reach.ts";

interface Newcomer {
  id: string;
  address: string;
}

const FRESH = 5 * 60_000;

/** Of one that goes on, the audience is read again every few minutes. */
export function needsEnrolling(
  { enrolled_at, enrolment_mode, is_over }: SentCampaign,
  now: number,
): boolean {
  if (is_over) return false;
  if (!enrolled_at) return true;
  // `enrolled_at` lies in the future if it was written while the clock was ahead.
  return enrolment_mode === "ongoing" && Math.abs(now - Date.parse(enrolled_at)) >= FRESH;
}

/** Answers whether all are in: where the campaign is stopped or changed meanwhile, nobody else is taken in. */
export async function enrol(account: Account, campaign: SentCampaign): Promise<boolean> {
  const { id, updated_at } = campaign;
  const isAsItWas = (db: Db) => {
    const present = findCampaign(db, id);
    return present?.status === "sending" && present.updated_at === updated_at;
  };
  for (const among of spans(account)) {
    const people = newcomers(account, campaign, campaign.audience_filter ?? {}, among);
    await inParts(account, people, (tx, some) => {
      if (isAsItWas(tx)) takeIn(tx, campaign, some);
    });
    await setImmediate();
  }
  return account.write(
    (tx) => isAsItWas(tx) && update(tx, "campaigns", id, { enrolled_at: tx.now }),
  );
}

/** Nobody else joins with them: of one that goes out once, the audience is settled. */
export function enrolNamed(tx: Tx, campaign: SentCampaign, include_contacts: string[]): void {
  takeIn(tx, campaign, newcomers(tx, campaign, { include_contacts }));
}

function newcomers(
  db: Db,
  campaign: SentCampaign,
  filter: AudienceFilter,
  among?: string,
): Newcomer[] {
  const { id } = campaign;
  const { sql, values } = reached(db, filter, firstChannel(campaign), among);
  const isNew = (known: string) =>
    `NOT EXISTS (SELECT 1 FROM campaign_recipients WHERE campaign_id = ? AND ${known})`;
  return db.all<Newcomer>(
    `SELECT min(id) AS id, address FROM (${sql}) one
     WHERE ${isNew("contact_id = one.id")} AND ${isNew("address = one.address")}
     GROUP BY address ORDER BY id`,
    ...values,
    id,
    id,
  );
}

function takeIn(tx: Tx, campaign: SentCampaign, people: Newcomer[]): void {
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
      randomUUIDv7(),
      tx.userId,
      tx.now,
      id,
      person.id,
      person.address,
      variant?.id,
    );
  }
  countAnew(tx, id);
}
