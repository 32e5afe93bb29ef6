/** Contacts that may be the same person twice: they share an e-mail address or a phone number. */
import type { DuplicateGroup } from "../../domain/api/contacts.ts";
import type { Db } from "../store/sqlite.ts";
import { MOST_MERGED } from "./fields.ts";

const MOST_GROUPS = 500;
/** Shorter ones are extensions and short codes. */
const SHORTEST_PHONE = 7;

/** What the living contacts may share; numbers are compared by their last ten digits. Read from indexes alone. */
const SHARED = {
  email: `SELECT lower(email) AS match, rowid AS place FROM contacts
    WHERE deleted_at IS NULL AND lower(email) <> ''`,
  phone: ["phone_digits", "phone_secondary_digits"]
    .map(
      (digits) => `SELECT substr(${digits}, -10) AS match, rowid AS place FROM contacts
        WHERE deleted_at IS NULL AND length(substr(${digits}, -10)) >= ${SHORTEST_PHONE}`,
    )
    .join(" UNION ALL "),
};

/** The largest groups first, those by e-mail before those by phone. */
export function duplicateGroups(db: Db): DuplicateGroup[] {
  return (["email", "phone"] as const).flatMap((on) => groupsOn(db, on));
}

function groupsOn(db: Db, on: DuplicateGroup["on"]): DuplicateGroup[] {
  const groups = db.all<{ match: string; size: number; places: string }>(
    `SELECT match, count(DISTINCT place) AS size, json_group_array(place) AS places
     FROM (${SHARED[on]})
     GROUP BY match HAVING count(DISTINCT place) > 1 ORDER BY size DESC, match LIMIT ${MOST_GROUPS}`,
  );
  return groups.map(({ match, size, places }) => {
    const contacts = db.all<DuplicateGroup["contacts"][number]>(
      `SELECT id, first_name, last_name, email, phone FROM contacts
       WHERE rowid IN (SELECT value FROM json_each(?)) ORDER BY created_at, rowid LIMIT ${MOST_MERGED}`,
      places,
    );
    return { on, match, size, contacts };
  });
}
