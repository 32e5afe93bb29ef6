/** Contacts that may be the same person twice: they share an e-mail address or a phone number. */
import type { DuplicateGroup } from "../../domain/api/contacts.ts";
import type { Db } from "../store/sqlite.ts";
import { MOST_MERGED } from "./fields.ts";

const MOST_GROUPS = 500;
/** Shorter ones are extensions and short codes. */
const SHORTEST_PHONE = 7;

/** The living contacts by what they may share; a number is compared by its last ten digits. */
const SHARED = {
  email: `SELECT lower(trim(email)) AS match, id FROM contacts
    WHERE deleted_at IS NULL AND email <> ''`,
  phone: `SELECT substr(phone_digits, -10) AS match, id FROM contacts
      WHERE deleted_at IS NULL AND length(phone_digits) >= ${SHORTEST_PHONE}
    UNION
    SELECT substr(phone_secondary_digits, -10), id FROM contacts
      WHERE deleted_at IS NULL AND length(phone_secondary_digits) >= ${SHORTEST_PHONE}`,
};

/** The largest groups first, those by e-mail before those by phone. */
export function duplicateGroups(db: Db): DuplicateGroup[] {
  return (["email", "phone"] as const).flatMap((on) => groupsOn(db, on));
}

function groupsOn(db: Db, on: DuplicateGroup["on"]): DuplicateGroup[] {
  const groups = db.all<{ match: string; size: number; ids: string }>(
    `SELECT match, count(*) AS size, json_group_array(id) AS ids FROM (${SHARED[on]})
     GROUP BY match HAVING count(*) > 1 ORDER BY size DESC, match LIMIT ${MOST_GROUPS}`,
  );
  return groups.map(({ match, size, ids }) => {
    const contacts = db.all<DuplicateGroup["contacts"][number]>(
      `SELECT id, first_name, last_name, email, phone FROM contacts
       WHERE id IN (SELECT value FROM json_each(?)) ORDER BY created_at, rowid LIMIT ${MOST_MERGED}`,
      ids,
    );
    return { on, match, size, contacts };
  });
}
