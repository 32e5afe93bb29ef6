/**
 * Loads the documents of a tab page by page. A typed text searches all tabs; until the reply comes, the loaded rows are
 * filtered.
 */
import type { BilledDocument, DocumentFilter } from "../../../domain/api/billing/documents.ts";
import { useKeptRef, useKeptState } from "../../records/list/kept-state.ts";
import { appendPage, refreshFirstPage, useNextPage } from "../../records/list/more.tsx";
import { matchesSearch } from "../../ui/search.ts";
import { useDebounced } from "../../ui/use-debounced.ts";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";

const PAGE_SIZE = 50;
/** The service returns no more documents at once. */
const MAX_LIMIT = 200;

export interface Listed<Row extends BilledDocument> {
  rows: Row[];
  /** The number of documents that match the filter, including those that aren't loaded. */
  total: number;
}

export function useDocuments<
  Tab extends string,
  Row extends BilledDocument,
  Reply extends Listed<Row>,
>(
  firstTab: Tab,
  loadDocuments: (tab: Tab | "all", filter: DocumentFilter) => Promise<Reply & Listed<Row>>,
) {
  const [tab, setTab] = useKeptState<Tab>("tab", () => firstTab);
  const [text, setText] = useKeptState("text", () => "");
  const typed = text.trim();
  const query = useDebounced(typed);
  /** When the user comes back to the page, the list is as long as before. */
  const loaded = useKeptRef("loaded", PAGE_SIZE);

  const loadPage = (offset: number, limit: number) =>
    query
      ? loadDocuments("all", { q: query, offset, limit })
      : loadDocuments(tab, { offset, limit });
  const load = useLoad(
    async () => {
      const reply = await loadPage(0, query ? MAX_LIMIT : Math.min(loaded.current, MAX_LIMIT));
      return { reply, rows: reply.rows, total: reply.total, of: { tab, found: query } };
    },
    [tab, query],
    {
      keep: true,
      join(fresh, shown) {
        if (shown.of.tab !== tab || shown.of.found !== query) return fresh;
        return {
          ...fresh,
          rows: refreshFirstPage(fresh.rows, shown.rows, fresh.rows.length < fresh.total),
        };
      },
    },
  );
  useReturn(load.reload);

  const value = load.state === "loaded" ? load.value : null;
  // While another tab loads, no rows of the former one may show.
  const isLoaded = typed ? value !== null : value?.of.tab === tab && value.of.found === "";
  const isExact = isLoaded && value?.of.found === typed;
  const loadedRows = isLoaded && value ? value.rows : [];
  const rows = isExact
    ? loadedRows
    : loadedRows.filter((row) => matchesSearch([row.number, row.customer_name], typed));
  const error = load.state === "loading" ? null : (load.error ?? null);

  const more = useNextPage(load, async ({ of, rows }) => {
    const next = await loadPage(rows.length, PAGE_SIZE);
    return (now) => {
      if (now.of !== of) return now;
      const all = appendPage(now.rows, next.rows);
      if (!of.found) loaded.current = all.length;
      return { ...now, rows: all, total: next.total };
    };
  });

  return {
    tab,
    text,
    find: setText,
    chooseTab(next: Tab) {
      loaded.current = PAGE_SIZE;
      setText("");
      setTab(next);
    },
    /** The whole reply, for its sums and counts of all tabs. */
    reply: value?.reply,
    rows,
    total: isExact && value ? value.total : rows.length,
    loading: !isLoaded && !error,
    error,
    reload: load.reload,
    ...more,
  };
}
