/** Contacts that may be the same person twice: they share an e-mail address or a phone number. */
import type { DuplicateGroup } from "../../domain/api/contacts.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { MOST_MERGED } from "./fields.ts";

const MOST_GROUPS = 500;
/** Shorter ones are extensions and short codes. */
const SHORTEST_PHONE = 7;

const address = "lower(email)";
/** Numbers are compared by their last ten digits. */
const phone = "substr(phone_digits, -10)";
const secondPhone = "substr(phone_secondary_digits, -10)";

const sharing = (key: string) => `SELECT ${key} AS match, rowid AS place FROM contacts
  WHERE deleted_at IS NULL AND ${key} > ''`;

/** What the living contacts may share; all of it stands in indexes. */
const SHARED = {
  email: sharing(address),
  phone: `${sharing(phone)} AND length(${phone}) >= ${SHORTEST_PHONE}
    UNION ALL
    ${sharing(secondPhone)} AND length(${secondPhone}) >= ${SHORTEST_PHONE}
      AND ${secondPhone} IS NOT ${phone}`,
};

/**
 * The largest groups first, those by e-mail before those by phone. The first of each is offered to be kept: whoever has
 * an e-mail address, since others may only be called by their number.
 */
export function duplicateGroups(db: Db): DuplicateGroup[] {
  return (["email", "phone"] as const).flatMap((on) => groupsOn(db, on));
}

function groupsOn(db: Db, on: DuplicateGroup["on"]): DuplicateGroup[] {
  const groups = db.all<{ match: string; size: number }>(
    `SELECT match, count(*) AS size FROM (${SHARED[on]})
     GROUP BY match HAVING count(*) > 1 ORDER BY size DESC, match LIMIT ${MOST_GROUPS}`,
  );
  return groups.map(({ match, size }) => {
    const contacts = db.all<DuplicateGroup["contacts"][number] & { shared: string }>(
      `SELECT id, first_name, last_name, email, coalesce(phone, phone_secondary) AS phone,
         iif(${phone} = ?1, phone, phone_secondary) AS shared
       FROM contacts WHERE rowid IN (SELECT place FROM (${SHARED[on]}) WHERE match = ?1)
       ORDER BY email IS NULL, created_at, rowid LIMIT ${MOST_MERGED}`,
      match,
    );
    return {
      on,
      // With its country, for people to read.
      match: on === "phone" ? (contacts[0]?.shared ?? match) : match,
      size,
      contacts: contacts.map(({ shared, ...contact }) => contact),
    };
  });
}
