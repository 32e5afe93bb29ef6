/** Lists users for admins. This is fast, because it reads only the directory, and no account's own database. */
import type { AdminUserRow, UserQuery } from "../../domain/api/admin.ts";
import type { Db } from "../core/store/sqlite.ts";

interface Row extends Omit<AdminUserRow, "email_verified"> {
  email_verified: number;
}

const USERS = `SELECT i.id, i.email, f.display_name, f.first_name, f.last_name, i.is_admin, i.created_at, i.last_login_at,
    i.email_verified_at IS NOT NULL AS email_verified,
    (SELECT count(*) FROM phone_numbers p WHERE p.user_id = i.id) AS phone_count,
    coalesce(instr(f.suspended, 'text') > 0, 0) AS sms_suspended,
    coalesce(instr(f.suspended, 'call') > 0, 0) AS voice_suspended
  FROM identities i LEFT JOIN account_figures f ON f.user_id = i.id`;

const toUser = (row: Row): AdminUserRow => ({ ...row, email_verified: row.email_verified === 1 });

export function findUser(db: Db, id: string): AdminUserRow | undefined {
  const row = db.get<Row>(`${USERS} WHERE i.id = ?`, id);
  return row && toUser(row);
}

const ORDERS: Record<NonNullable<UserQuery["sort"]>, string> = {
  newest: "i.created_at DESC",
  oldest: "i.created_at",
  last_seen: "i.last_login_at DESC",
  email: "i.email",
};

const KINDS: Record<NonNullable<UserQuery["kind"]>, string> = {
  all: "TRUE",
  unverified: "i.email_verified_at IS NULL",
  admin: "i.is_admin = 1",
};

export function listUsers(db: Db, query: UserQuery = {}): AdminUserRow[] {
  const { text = "", kind = "all", sort = "newest", limit = -1 } = query;
  const searched = text.trim().toLowerCase();
  const listed = `${USERS} WHERE ${KINDS[kind]} ORDER BY ${ORDERS[sort]}, i.id`;
  if (!searched) return db.all<Row>(`${listed} LIMIT ?`, limit).map(toUser);
  // SQLite ignores upper and lower case only for the letters A to Z.
  const found = db
    .all<Row>(listed)
    .filter(({ email, first_name, last_name, display_name }) =>
      [email, first_name, last_name, display_name]
        .filter(Boolean)
        .join(" ")
        .toLowerCase()
        .includes(searched),
    );
  return found.slice(0, limit < 0 ? undefined : limit).map(toUser);
}
