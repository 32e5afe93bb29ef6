/**
 * The documents of one tab, or those that a typed text finds in all tabs. They come a page at a time, and narrow down
 * while one types.
 */
import type { BilledDocument, DocumentFilter } from "../../../domain/api/billing/documents.ts";
import { useKeptRef, useKeptState } from "../../records/list/kept-state.ts";
import { joined, renewed, useMore } from "../../records/list/more.tsx";
import { matchesSearch } from "../../ui/search.ts";
import { useDebounced } from "../../ui/use-debounced.ts";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";

const PAGE = 50;
/** The service tells no more at once. */
const MOST = 200;

export interface Listed<Row extends BilledDocument> {
  rows: Row[];
  /** How many the whole filter finds. */
  total: number;
}

export function useDocuments<
  Tab extends string,
  Row extends BilledDocument,
  Answer extends Listed<Row>,
>(first: Tab, ask: (tab: Tab | "all", filter: DocumentFilter) => Promise<Answer & Listed<Row>>) {
  const [tab, setTab] = useKeptState<Tab>("tab", () => first);
  const [text, setText] = useKeptState("text", () => "");
  const typed = text.trim();
  const wanted = useDebounced(typed);
  /** Whoever comes back to the list finds as much of it as before. */
  const loaded = useKeptRef("loaded", PAGE);

  const page = (offset: number, limit: number) =>
    wanted ? ask("all", { q: wanted, offset, limit }) : ask(tab, { offset, limit });
  const load = useLoad(
    async () => {
      const answer = await page(0, wanted ? MOST : Math.min(loaded.current, MOST));
      return { answer, rows: answer.rows, total: answer.total, of: { tab, found: wanted } };
    },
    [tab, wanted],
    {
      keep: true,
      join(fresh, shown) {
        if (shown.of.tab !== tab || shown.of.found !== wanted) return fresh;
        return { ...fresh, rows: renewed(fresh.rows, shown.rows, fresh.rows.length < fresh.total) };
      },
    },
  );
  useReturn(load.reload);

  const value = load.state === "loaded" ? load.value : null;
  // While a tab is on its way, nothing of the former one may show.
  const isThere = typed ? value !== null : value?.of.tab === tab && value.of.found === "";
  const isExact = isThere && value?.of.found === typed;
  const there = isThere && value ? value.rows : [];
  const rows = isExact
    ? there
    : there.filter((row) => matchesSearch([row.number, row.customer_name], typed));
  const error = load.state === "loading" ? null : (load.error ?? null);

  const more = useMore(load, async ({ of, rows }) => {
    const next = await page(rows.length, PAGE);
    return (now) => {
      if (now.of !== of) return now;
      const all = joined(now.rows, next.rows);
      if (!of.found) loaded.current = all.length;
      return { ...now, rows: all, total: next.total };
    };
  });

  return {
    tab,
    text,
    find: setText,
    chooseTab(next: Tab) {
      loaded.current = PAGE;
      setText("");
      setTab(next);
    },
    /** For its sums and counts, which hold for all tabs. */
    answer: value?.answer,
    rows,
    total: isExact && value ? value.total : rows.length,
    loading: !isThere && !error,
    error,
    reload: load.reload,
    ...more,
  };
}
