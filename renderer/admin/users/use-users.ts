/** Searches the users of the service. There may be thousands, so only the shown ones are loaded. */
import { useState } from "react";
import type { AdminUserRow, UserQuery } from "../../../domain/api/admin.ts";
import { apiClient } from "../../api/client.ts";
import { type Load, useLoad } from "../../ui/use-load.ts";

const FIRST_ROWS = 25;
const MORE_ROWS = 100;

export interface UserSearch extends Required<UserQuery> {
  /** Holds one row more than `limit` if there are further users. */
  load: Load<AdminUserRow[]>;
  change: (fields: Partial<Omit<UserQuery, "limit">>) => void;
  showMore: () => void;
}

export function useUsers(): UserSearch {
  const [query, setQuery] = useState<Required<UserQuery>>({
    text: "",
    kind: "all",
    sort: "newest",
    limit: FIRST_ROWS,
  });
  const { text, kind, sort, limit } = query;
  const loadUsers = () => apiClient.admin.listUsers({ text, kind, sort, limit: limit + 1 });
  return {
    ...query,
    load: useLoad(loadUsers, [text, kind, sort, limit], { keep: true }),
    change: (fields) => setQuery((old) => ({ ...old, ...fields, limit: FIRST_ROWS })),
    showMore: () => setQuery((old) => ({ ...old, limit: old.limit + MORE_ROWS })),
  };
}
