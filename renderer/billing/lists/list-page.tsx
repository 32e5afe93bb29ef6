/** The page with a list of invoices or quotes. */
import { Plus, Settings } from "lucide-react";
import { type ReactNode, useMemo } from "react";
import { useNavigate } from "react-router";
import type { BilledDocument, ByCurrency } from "../../../domain/api/billing/documents.ts";
import { SetupBar } from "../../dashboard/index.ts";
import { ListPrimaryAction, ToolbarButton } from "../../records/list/buttons.tsx";
import { ListBody } from "../../records/list/list-body.tsx";
import { MoreButton } from "../../records/list/more.tsx";
import { ListFooter, ListPage } from "../../records/list/page-frame.tsx";
import { type ColumnOf, RecordTable, tableColumns } from "../../records/list/record-table.tsx";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { countOf } from "../../ui/counts.ts";
import type { IconType } from "../../ui/icon.tsx";
import { SearchInput } from "../../ui/input.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import { BillingHeader } from "../header.tsx";
import { type DocumentKind, listOf } from "../kinds.ts";
import { DocumentNumber } from "./cells.tsx";
import type { useDocuments } from "./use-documents.ts";

type Documents = ReturnType<typeof useDocuments>;

interface Empty {
  title: string;
  hint: string;
  offersNew?: boolean;
}

interface DocumentListProps<Tab extends string, Row extends BilledDocument> {
  noun: DocumentKind;
  icon: IconType;
  about: string;
  /** The number of waiting documents, for the tab of the page. */
  waiting: number | undefined;
  /** Shown before the buttons that both lists have. */
  actions?: ReactNode;
  tiles: ReactNode;
  tabs: readonly (readonly [key: Tab, label: string])[];
  counts: ByCurrency | undefined;
  empty: Record<Tab, Empty>;
  documents: Omit<Documents, "tab" | "chooseTab" | "rows" | "reply"> & {
    tab: Tab;
    chooseTab: (tab: Tab) => void;
    rows: readonly Row[];
  };
  columns: Readonly<Record<string, ColumnOf<Row>>>;
}

export function DocumentList<Tab extends string, Row extends BilledDocument>(
  props: DocumentListProps<Tab, Row>,
) {
  const { noun, icon, waiting, actions, tabs, counts, documents } = props;
  const { tab, text, find, rows, total } = documents;
  const navigate = useNavigate();
  const columns = useMemo(() => tableColumns(props.columns), [props.columns]);
  const none = props.empty[counts?.all === 0 ? ("all" as Tab) : tab];
  return (
    <ListPage>
      <BillingHeader
        active={`${noun}s`}
        counts={waiting ? { [`${noun}s`]: waiting } : {}}
        actions={
          <>
            {actions}
            <ToolbarButton
              icon={Settings}
              title={
                noun === "invoice"
                  ? "Business details, logo, numbering and saved items"
                  : "Business details, logo and saved items are shared with invoices"
              }
              onClick={() => navigate("/settings/invoicing")}
            >
              Setup
            </ToolbarButton>
            <ListPrimaryAction
              data-new-action
              icon={Plus}
              onClick={() => navigate(`/${noun}s/new`)}
            >
              New {noun}
            </ListPrimaryAction>
          </>
        }
      />
      <div className="flex shrink-0 flex-wrap items-center gap-3 px-(--content-inset) pt-3">
        <p className="w-80 shrink-0 text-second max-md:w-full">{props.about}</p>
        {/* The tiles move below the text if both don't fit, so that two currencies stay visible. */}
        <div className="flex min-h-14 max-w-full flex-[1_0_auto] flex-row-reverse gap-3 overflow-x-auto [scrollbar-width:none] max-md:flex-row max-md:empty:hidden">
          {props.tiles}
        </div>
      </div>
      <div className="flex shrink-0 items-center gap-3 px-(--content-inset) py-3 max-md:flex-col max-md:items-stretch">
        <div className="flex flex-1 flex-wrap items-center gap-1.5">
          {tabs.map(([key, label]) => (
            <FilterChip
              key={key}
              label={label}
              count={counts?.[key]}
              active={key === tab && !text.trim()}
              onClick={() => documents.chooseTab(key)}
            />
          ))}
        </div>
        <SearchInput
          data-search-input
          aria-label="Search number or customer"
          placeholder="Search number or customer"
          value={text}
          onChange={({ target }) => find(target.value)}
          className="w-66 min-w-40 shrink max-md:w-full"
        />
      </div>
      <SetupBar needs={["invoicing"]} />
      <ListBody
        noun={`${noun}s`}
        list={documents}
        shown={rows.length}
        onClearFilters={() => find("")}
        empty={
          text.trim() ? (
            <EmptyState
              variant="plain"
              className="flex-1"
              title="No matches."
              hint={`No ${noun} has this number or customer.`}
              secondaryLabel="Clear search"
              onSecondary={() => find("")}
            />
          ) : (
            <EmptyState
              variant="plain"
              className="flex-1"
              icon={icon}
              title={none.title}
              hint={none.hint}
              actionLabel={none.offersNew ? `New ${noun}` : undefined}
              onAction={() => navigate(`/${noun}s/new`)}
            />
          )
        }
      >
        <RecordTable
          label={listOf(noun).label}
          rows={rows}
          filter={`${tab} ${text.trim()}`}
          columns={columns}
          nameLabel="Number"
          nameWidth={128}
          renderName={(row) => <DocumentNumber of={row} to={`/${noun}s/${row.id}`} />}
          nameOf={({ number }) => number ?? "Draft"}
          onRowClick={({ id }) => navigate(`/${noun}s/${id}`, FROM_LIST)}
        />
      </ListBody>
      {rows.length > 0 && (
        <ListFooter
          label={
            rows.length < total ? (
              <>
                Showing {rows.length.toLocaleString()} of {total.toLocaleString()}
                <MoreButton of={documents} />
              </>
            ) : (
              countOf(rows.length, noun)
            )
          }
        />
      )}
    </ListPage>
  );
}
