import { ArrowRight, Building2, Download, Globe, Plus, Trash2, Upload } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import type { Industry } from "../../../bridge/contract/companies.ts";
import type { Company } from "../../../domain/api/companies.ts";
import { apiClient } from "../../api/client.ts";
import type { SortDirection } from "../../records/custom-field-values.ts";
import { deleteRecords } from "../../records/delete.ts";
import { exportRecords } from "../../records/export.ts";
import { ActiveFilterChips } from "../../records/filter/active-chips.tsx";
import { FilterBuilder } from "../../records/filter/builder.tsx";
import { matcherFor } from "../../records/filter/match.ts";
import { useFilterFields } from "../../records/filter/use-filter-fields.ts";
import {
  ListPrimaryAction,
  ListSecondaryAction,
  ToolbarButton,
} from "../../records/list/buttons.tsx";
import { useColumnLayout } from "../../records/list/column-layout.ts";
import { ColumnsMenu } from "../../records/list/columns-menu.tsx";
import { useKeptState } from "../../records/list/kept-state.ts";
import { ListBody } from "../../records/list/list-body.tsx";
import {
  ChipDivider,
  ListFooter,
  ListPage,
  ListPageHeader,
  SelectionBar,
} from "../../records/list/page-frame.tsx";
import { RecordTable } from "../../records/list/record-table.tsx";
import { useRows } from "../../records/list/rows.ts";
import type { ViewFilter } from "../../records/list/saved-views.ts";
import { SavedViewsBar } from "../../records/list/saved-views-bar.tsx";
import { useSelection } from "../../records/list/selection.ts";
import { filterRows, sortRows, useSliced } from "../../records/list/slices.ts";
import { useViewCounts } from "../../records/list/view-counts.ts";
import { useViewInRoute } from "../../records/list/view-in-route.ts";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { copyToClipboard } from "../../ui/clipboard.ts";
import { countOf } from "../../ui/counts.ts";
import { SelectionMenuButton } from "../../ui/menu.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import { CompanyEditorDialog } from "../form/dialog.tsx";
import { companyColumns, companyNameCell, NAME_WIDTH } from "./columns.tsx";
import {
  type CompanyFilter,
  companyFilter,
  companyMatcher,
  companySortValue,
  compareCompanies,
} from "./filter.ts";

const MAX_INDUSTRIES = 8;
const UNFILTERED: CompanyFilter = { query: "" };
const NOUN = ["company", "companies"] as const;
const NO_COMPANIES: readonly Company[] = [];

const viewMatcher = ({ query }: ViewFilter) => companyMatcher(query, null);

export function CompaniesPage() {
  const navigate = useNavigate();
  const industries = useRows<Industry>({
    kind: "companies",
    request: { industries: true },
    loadAll: () => apiClient.companies.industries(),
  });
  const namedIndustries = useMemo(
    () => industries.rows.flatMap(({ industry, count }) => (industry ? { industry, count } : [])),
    [industries.rows],
  );
  const options = useMemo(
    () => ({ industry: namedIndustries.map(({ industry }) => industry) }),
    [namedIndustries],
  );
  const filterFields = useFilterFields("company", options);
  const { fields, customFields } = filterFields;
  const view = useViewInRoute({ entity: "companies", ...companyFilter });
  const { filter, setFilter } = view;
  const [industry, setIndustry] = useKeptState<string | null>("industry", () => null);
  const [sort, setSort] = useKeptState<{ key: string; dir: SortDirection }>("sort", () => ({
    key: "name",
    dir: "asc",
  }));
  const isFiltered =
    filter.query.trim() !== "" || industry !== null || filter.conditions !== undefined;
  const isByName = sort.key === "name" && sort.dir === "asc";
  const list = useRows<Company>({
    kind: "companies",
    request: {},
    loadAll: () => apiClient.companies.list(),
    loadFirst: isFiltered || !isByName ? undefined : (limit) => apiClient.companies.list({ limit }),
  });
  const shown = useSliced(
    function* () {
      const [byText, byConditions] = [
        companyMatcher(filter.query, industry),
        matcherFor(filter, fields),
      ];
      const found = yield* filterRows(list.rows, (row) => byText(row) && byConditions(row));
      return yield* sortRows(
        found,
        (row) => companySortValue(row, sort.key),
        (a, b) => compareCompanies(a, b, sort.dir),
      );
    },
    [list.rows, filter, industry, fields, sort],
    NO_COMPANIES,
  );
  const columns = useMemo(() => companyColumns(customFields), [customFields]);
  const layout = useColumnLayout("company", columns);
  const selection = useSelection(shown, !list.isPartial);
  const countFor = useViewCounts(
    view.views,
    list.isPartial ? null : list.rows,
    fields,
    viewMatcher,
  );
  const [adding, setAdding] = useState(false);

  // Clear the selection, so that nobody deletes selected companies that the filter hides.
  useEffect(selection.clear, [filter, industry]);

  const showsAll = !isFiltered || shown.length === list.rows.length;
  const shownOfAll = `${shown.length.toLocaleString()} of ${list.rows.length.toLocaleString()}`;
  const countByIndustry = isFiltered
    ? 0
    : industries.rows.reduce((sum, { count }) => sum + count, 0);
  const total = list.isPartial ? countByIndustry || undefined : list.rows.length;
  const ids = [...selection.ids];
  const open = ({ id }: Company) => navigate(`/companies/${id}`, FROM_LIST);
  const remove = ({ id, name }: Company) => deleteRecords("companies", [id], { name });
  function showAll() {
    setIndustry(null);
    view.leaveView(UNFILTERED);
  }

  return (
    <ListPage>
      <ListPageHeader
        title="Companies"
        count={showsAll ? (total ?? "") : shownOfAll}
        isRefreshing={list.refreshing}
        search={{
          value: filter.query,
          onChange: (query) => setFilter({ ...filter, query }),
          placeholder: "Search companies…",
        }}
        actions={
          <>
            <FilterBuilder
              entity="company"
              filterFields={filterFields}
              value={filter}
              onChange={setFilter}
            />
            <ColumnsMenu layout={layout} lockedLabel="Company" />
            <ToolbarButton icon={Upload} onClick={() => navigate("/import/companies")}>
              Import
            </ToolbarButton>
            <ListPrimaryAction data-new-action icon={Plus} onClick={() => setAdding(true)}>
              New company
            </ListPrimaryAction>
          </>
        }
        chips={
          <>
            <SavedViewsBar
              allLabel="All companies"
              allCount={total}
              views={view.views}
              countFor={countFor}
              activeId={view.activeId}
              onPick={(id) => (id ? view.pick(id) : showAll())}
              canSave={isFiltered && view.isChanged}
              onSave={view.save}
              onDeleted={view.reload}
            />
            {namedIndustries.length > 0 && <ChipDivider />}
            {namedIndustries.slice(0, MAX_INDUSTRIES).map(({ industry: name, count }) => (
              <FilterChip
                key={name}
                edged
                label={name}
                count={count}
                active={name === industry}
                onClick={() => setIndustry(name === industry ? null : name)}
              />
            ))}
          </>
        }
      />
      {ids.length > 0 ? (
        <SelectionBar
          count={ids.length}
          noun={NOUN}
          onClear={selection.clear}
          replacesChips={filter.conditions !== undefined}
        >
          <SelectionMenuButton
            label="Export"
            icon={Download}
            items={[
              { label: "Export CSV", onClick: () => exportRecords("csv", "company", ids) },
              { label: "Export PDF", onClick: () => exportRecords("pdf", "company", ids) },
            ]}
          />
          <ListSecondaryAction
            danger
            icon={Trash2}
            onClick={async () => (await deleteRecords("companies", ids)) && selection.clear()}
          >
            Delete
          </ListSecondaryAction>
        </SelectionBar>
      ) : (
        <ActiveFilterChips fields={fields} value={filter} onChange={setFilter} />
      )}
      <ListBody
        noun="companies"
        list={list}
        shown={shown.length}
        onClearFilters={showAll}
        empty={
          <EmptyState
            variant="plain"
            icon={Building2}
            title="No companies yet."
            hint="Companies group the people you work with, and carry the deals and invoices that belong to the business rather than a person."
            actionLabel="New company"
            onAction={() => setAdding(true)}
          />
        }
      >
        <RecordTable
          label="Companies"
          rows={shown}
          filter={JSON.stringify([filter, industry])}
          columns={layout.visible}
          nameLabel="Company"
          nameWidth={NAME_WIDTH}
          renderName={companyNameCell}
          nameOf={({ name }) => name}
          selection={selection}
          sortKey={sort.key}
          sortDir={sort.dir}
          onSort={(key) =>
            setSort({ key, dir: key === sort.key && sort.dir === "asc" ? "desc" : "asc" })
          }
          onRowClick={open}
          rowMenu={(company) => [
            { label: "Open company", icon: ArrowRight, onClick: () => open(company) },
            {
              label: "Copy website",
              icon: Globe,
              disabled: !company.website,
              onClick: () => copyWebsite(company),
            },
            {
              label: "Delete",
              icon: Trash2,
              danger: true,
              apart: true,
              onClick: () => remove(company),
            },
          ]}
          onReorderColumn={layout.reorder}
        />
      </ListBody>
      {total !== undefined && total > 0 && (
        <ListFooter
          label={showsAll ? countOf(total, ...NOUN) : `Showing ${shownOfAll} companies`}
        />
      )}
      <CompanyEditorDialog open={adding} onClose={() => setAdding(false)} onSaved={list.reload} />
    </ListPage>
  );
}

async function copyWebsite({ website }: Company): Promise<void> {
  if (await copyToClipboard(website ?? "")) toast("Website copied.");
  else toast.error("Couldn't copy website.");
}
