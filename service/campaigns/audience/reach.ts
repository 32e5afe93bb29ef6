/**
 * Finds the contacts that a campaign reaches. The preview and the sending use the same query. Contacts with the same
 * address count once.
 */
import { setImmediate } from "node:timers/promises";
import type {
  AudienceFilter,
  AudiencePerson,
  AudiencePreview,
  AudienceRule,
} from "../../../domain/api/campaigns/audience.ts";
import type { CampaignChannel } from "../../../domain/api/campaigns/campaigns.ts";
import { optedOut } from "../../../domain/rows/sql.ts";
import type { Db, Value } from "../../core/store/sqlite.ts";
import { uneditedPeople } from "../../onboarding/example-people.ts";
import { optedOutNumbers, suppressedAddresses } from "../../sending/do-not-contact.ts";

interface Condition {
  sql: string;
  values: Value[];
}

/** Two contacts with the same value are one recipient. */
const ADDRESS: Record<CampaignChannel, string> = {
  email: "lower(c.email)",
  sms: `substr(iif(c.primary_phone = 'phone_secondary' AND c.phone_secondary_digits <> '', c.phone_secondary_digits,
    coalesce(nullif(c.phone_digits, ''), c.phone_secondary_digits)), -10)`,
};

const REACHABLE: Record<CampaignChannel, string> = {
  email: "c.email LIKE '_%@_%._%' AND instr(c.email, ' ') = 0",
  // Phone numbers that could be read begin with a plus (`typedPhone`).
  sms: `iif(c.primary_phone = 'phone_secondary' AND c.phone_secondary <> '', c.phone_secondary,
    coalesce(nullif(c.phone, ''), c.phone_secondary)) LIKE '+%'`,
};

export function hasAudience(filter: AudienceFilter | null): filter is AudienceFilter {
  const { all = [], any = [], include_contacts = [] } = filter ?? {};
  return all.length + any.length + include_contacts.length > 0;
}

/** Returns a query. `among` limits it to some contacts. */
export function reachableContacts(
  db: Db,
  filter: AudienceFilter,
  channel: CampaignChannel,
  among = "contacts",
): Condition {
  const optedOutAddresses = channel === "email" ? suppressedAddresses(db) : optedOutNumbers(db);
  const chosen = audienceCondition(filter);
  return {
    sql: `SELECT c.id, ${ADDRESS[channel]} AS address FROM ${among} c
      WHERE c.deleted_at IS NULL AND (${chosen.sql}) AND ${REACHABLE[channel]}
        AND ${ADDRESS[channel]} NOT IN (SELECT value FROM json_each(?))
        AND c.id NOT IN (SELECT value FROM json_each(?))
        -- Opting out with one number counts for all.
        AND (${channel === "sms" ? optedOut("c", "sms") : "0"}) IS NOT TRUE`,
    values: [
      ...chosen.values,
      JSON.stringify([...optedOutAddresses]),
      JSON.stringify([...uneditedPeople(db)]),
    ],
  };
}

/** Contacts that are read before other requests are served. */
const SPAN_SIZE = 5_000;

export function* contactSpans(db: Db): Generator<string> {
  const last = db.get<{ place: number | null }>("SELECT max(rowid) AS place FROM contacts");
  for (let from = 0; from < (last?.place ?? 0); from += SPAN_SIZE) {
    yield `(SELECT * FROM contacts NOT INDEXED WHERE rowid > ${from} AND rowid <= ${from + SPAN_SIZE})`;
  }
}

export async function previewAudience(
  db: Db,
  filter: AudienceFilter,
  channel: CampaignChannel,
): Promise<AudiencePreview> {
  const found = new Map<string, string>();
  for (const among of contactSpans(db)) {
    const { sql, values } = reachableContacts(db, filter, channel, among);
    for (const { id, address } of db.all<{ id: string; address: string }>(sql, ...values)) {
      if (!found.has(address)) found.set(address, id);
    }
    await setImmediate();
  }
  const sample = db.all<AudiencePerson>(
    `SELECT first_name, last_name, email, phone FROM contacts
     WHERE id IN (SELECT value FROM json_each(?)) ORDER BY rowid`,
    JSON.stringify([...found.values().take(3)]),
  );
  return { count: found.size, sample };
}

/** Matches contacts whether they can be reached or not. */
export function audienceCondition({
  all = [],
  any = [],
  include_contacts = [],
}: AudienceFilter): Condition {
  const parts = [
    ...(all.length > 0 ? [join(all.map(ruleCondition), " AND ")] : []),
    ...(any.length > 0 ? [join(any.map(ruleCondition), " OR ")] : []),
  ];
  const isIncluded = {
    sql: "c.id IN (SELECT value FROM json_each(?))",
    values: [JSON.stringify(include_contacts)],
  };
  if (parts.length === 0) return isIncluded;
  const byRules = join(parts, " AND ");
  return include_contacts.length > 0 ? join([byRules, isIncluded], " OR ") : byRules;
}

const join = (parts: Condition[], by: string): Condition => ({
  sql: parts.map(({ sql }) => `(${sql})`).join(by),
  values: parts.flatMap(({ values }) => values),
});

function ruleCondition(rule: AudienceRule): Condition {
  switch (rule.type) {
    case "all_contacts":
      return { sql: "1", values: [] };
    case "status":
      return {
        sql: `coalesce(c.status_id, '') ${rule.op === "is_not" ? "NOT " : ""}IN (SELECT value FROM json_each(?))`,
        values: [JSON.stringify(rule.value)],
      };
    case "tag":
      return {
        sql: `c.id ${rule.op === "has_not" ? "NOT " : ""}IN (
          SELECT l.contact_id FROM tags t CROSS JOIN contact_tags l ON l.tag_id = t.id
          WHERE t.name = ? COLLATE NOCASE AND t.deleted_at IS NULL AND l.deleted_at IS NULL)`,
        values: [rule.value],
      };
    // Some mail programs open every email automatically, so this list may be too short.
    case "campaign":
      return {
        sql: `c.id IN (SELECT r.contact_id FROM campaign_recipients r
          WHERE r.campaign_id = ? AND r.sent_at IS NOT NULL AND r.deleted_at IS NULL
            AND coalesce(r.opened_at, r.clicked_at, r.replied_at, r.bounced_at, r.unsubscribed_at, r.failed_at) IS NULL)`,
        values: [rule.value],
      };
  }
}
