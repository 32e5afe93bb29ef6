/** Finds contacts that may be the same person, because they share an email address or a phone number. */
import type { DuplicateGroup } from "../../domain/api/contacts.ts";
import type { Db } from "../core/store/sqlite.ts";
import { MAX_MERGED } from "./fields.ts";

const MAX_GROUPS = 500;
/** Shorter ones are extensions and short codes. */
const MIN_PHONE_DIGITS = 7;

const address = "lower(email)";
/** Numbers are compared by their last ten digits. */
const phone = "substr(phone_digits, -10)";
const secondPhone = "substr(phone_secondary_digits, -10)";

const listMatches = (key: string) => `SELECT ${key} AS match, rowid AS contact FROM contacts
  WHERE deleted_at IS NULL AND ${key} > ''`;

/** Finds what existing contacts may share. Reads only indexes. */
const SHARED = {
  email: listMatches(address),
  phone: `${listMatches(phone)} AND length(${phone}) >= ${MIN_PHONE_DIGITS}
    UNION ALL
    ${listMatches(secondPhone)} AND length(${secondPhone}) >= ${MIN_PHONE_DIGITS}
      AND ${secondPhone} IS NOT ${phone}`,
};

/**
 * Returns groups by email first, then by phone, each with the largest first. The window offers to keep the first
 * contact of a group. Contacts with an email address come first, because others may have only a number for a name.
 */
export function duplicateGroups(db: Db): DuplicateGroup[] {
  return (["email", "phone"] as const).flatMap((on) => groupsOn(db, on));
}

function groupsOn(db: Db, on: DuplicateGroup["on"]): DuplicateGroup[] {
  const groups = db.all<{ match: string; size: number }>(
    `SELECT match, count(*) AS size FROM (${SHARED[on]})
     GROUP BY match HAVING count(*) > 1 ORDER BY size DESC, match LIMIT ${MAX_GROUPS}`,
  );
  return groups.map(({ match, size }) => {
    const contacts = db.all<DuplicateGroup["contacts"][number] & { shared: string }>(
      `SELECT id, first_name, last_name, email, coalesce(phone, phone_secondary) AS phone,
         iif(${phone} = ?1, phone, phone_secondary) AS shared
       FROM contacts WHERE rowid IN (SELECT contact FROM (${SHARED[on]}) WHERE match = ?1)
       ORDER BY email IS NULL, created_at, rowid LIMIT ${MAX_MERGED}`,
      match,
    );
    return {
      on,
      // People read the whole number, with its country code.
      match: on === "phone" ? (contacts[0]?.shared ?? match) : match,
      size,
      contacts: contacts.map(({ shared, ...contact }) => contact),
    };
  });
}
