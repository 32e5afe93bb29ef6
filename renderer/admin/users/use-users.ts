/** The accounts that are looked for. Only those that show are fetched: there may be thousands. */
import { useState } from "react";
import type { AdminUserRow, UserQuery } from "../../../domain/api/admin.ts";
import { apiClient } from "../../api/client.ts";
import { type Load, useLoad } from "../../ui/use-load.ts";

const AT_FIRST = 25;
const MORE = 100;

export interface FoundUsers extends Required<UserQuery> {
  /** One more than the limit where there are more. */
  load: Load<AdminUserRow[]>;
  change: (fields: Partial<Omit<UserQuery, "limit">>) => void;
  showMore: () => void;
}

export function useUsers(): FoundUsers {
  const [query, setQuery] = useState<Required<UserQuery>>({
    text: "",
    kind: "all",
    sort: "newest",
    limit: AT_FIRST,
  });
  const { text, kind, sort, limit } = query;
  const ask = () => apiClient.admin.listUsers({ text, kind, sort, limit: limit + 1 });
  return {
    ...query,
    load: useLoad(ask, [text, kind, sort, limit], { keep: true }),
    change: (fields) => setQuery((old) => ({ ...old, ...fields, limit: AT_FIRST })),
    showMore: () => setQuery((old) => ({ ...old, limit: old.limit + MORE })),
  };
}
