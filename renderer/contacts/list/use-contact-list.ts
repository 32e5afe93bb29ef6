/**
 * Loads the contacts of the list. The service searches them. Conditions and sorting by custom fields are applied here.
 */
import type { Contact, ContactListOptions } from "../../../bridge/contract/contacts.ts";
import { apiClient } from "../../api/client.ts";
import {
  compareSortValues,
  customFieldSortValue,
  type SortDirection,
} from "../../records/custom-field-values.ts";
import { matcherFor } from "../../records/filter/match.ts";
import type { FilterField } from "../../records/filter/model.ts";
import { customKeyOf } from "../../records/list/custom-column.tsx";
import { useKeptState } from "../../records/list/kept-state.ts";
import { useRows } from "../../records/list/rows.ts";
import { filterRows, sortRows, useSliced } from "../../records/list/slices.ts";
import { useViewInRoute } from "../../records/list/view-in-route.ts";
import { contactFilter } from "./filter.ts";

interface Sort {
  key: string;
  dir: SortDirection;
}

const NO_CONTACTS: readonly Contact[] = [];

export function useContactList(fields: readonly FilterField[]) {
  const view = useViewInRoute({ entity: "contacts", ...contactFilter });
  const { query, tagName, conditions } = view.filter;
  const [sort, setSort] = useKeptState<Sort>("sort", () => ({ key: "name", dir: "asc" }));
  const customKey = customKeyOf(sort.key);

  const request: ContactListOptions = {
    query: query || undefined,
    tagName,
    orderBy: customKey ? "name" : sort.key,
    orderDir: customKey ? "asc" : sort.dir,
  };
  const list = useRows<Contact>({
    kind: "contacts",
    request,
    loadAll: () => apiClient.contacts.list(request),
    loadFirst:
      conditions || customKey
        ? undefined
        : (limit) => apiClient.contacts.list({ ...request, limit }),
    isTyping: query !== "",
  });

  const shown = useSliced(
    function* () {
      const rows = conditions
        ? yield* filterRows(list.rows, matcherFor({ conditions }, fields))
        : list.rows;
      if (!customKey) return rows;
      return yield* sortRows(
        rows,
        (row) => customFieldSortValue(row, customKey),
        (a, b) => compareSortValues(a, b, sort.dir),
      );
    },
    [list.rows, conditions, conditions && fields, customKey, customKey && sort.dir],
    NO_CONTACTS,
  );

  return {
    view,
    list,
    shown,
    sort,
    sortBy: (key: string) =>
      setSort({ key, dir: key === sort.key && sort.dir === "asc" ? "desc" : "asc" }),
  };
}
