/** Which of the accounts show, and in which order. */
import { useState } from "react";
import type { AdminUserRow } from "../../../domain/api/admin.ts";

export const KINDS = [
  ["all", "All"],
  ["unverified", "Unverified"],
  ["admin", "Staff"],
] as const;

export const SORTS = [
  ["newest", "Newest first"],
  ["oldest", "Oldest first"],
  ["last_seen", "Last seen"],
  ["email", "Email A–Z"],
] as const;

export interface UserFilter {
  text: string;
  kind: (typeof KINDS)[number][0];
  sort: (typeof SORTS)[number][0];
}

export function useUserFilter() {
  const [filter, setFilter] = useState<UserFilter>({ text: "", kind: "all", sort: "newest" });
  const change = (fields: Partial<UserFilter>) => setFilter((old) => ({ ...old, ...fields }));
  return { ...filter, change };
}

export const isOfKind = (user: AdminUserRow, kind: UserFilter["kind"]): boolean =>
  kind === "all" || (kind === "admin" ? user.is_admin === 1 : !user.email_verified);

export const nameOf = ({ first_name, last_name, display_name }: AdminUserRow): string =>
  [first_name, last_name].filter(Boolean).join(" ") || (display_name ?? "");

const { compare } = new Intl.Collator();
const later = (one: string | null, other: string | null) =>
  (one ?? "") < (other ?? "") ? 1 : Number((one ?? "") > (other ?? "")) * -1;

const ORDERS: Record<UserFilter["sort"], (one: AdminUserRow, other: AdminUserRow) => number> = {
  newest: (one, other) => later(one.created_at, other.created_at),
  oldest: (one, other) => later(other.created_at, one.created_at),
  last_seen: (one, other) => later(one.last_login_at, other.last_login_at),
  email: (one, other) => compare(one.email, other.email),
};

export function visibleUsers(users: AdminUserRow[], { text, kind, sort }: UserFilter) {
  const sought = text.trim().toLowerCase();
  return users
    .filter((user) => {
      if (!isOfKind(user, kind)) return false;
      const { email, first_name, last_name, display_name } = user;
      const words = [email, first_name, last_name, display_name].filter(Boolean).join(" ");
      return words.toLowerCase().includes(sought);
    })
    .sort(ORDERS[sort]);
}
