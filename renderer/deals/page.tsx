import { Handshake, Kanban, Plus, Table2, Upload } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import { DealFormDialog } from "../records/deal-form/dialog.tsx";
import { ActiveFilterChips } from "../records/filter/active-chips.tsx";
import { FilterBuilder } from "../records/filter/builder.tsx";
import { useFilterFields } from "../records/filter/use-filter-fields.ts";
import { ListPrimaryAction, ToolbarButton } from "../records/list/buttons.tsx";
import { ListBody } from "../records/list/list-body.tsx";
import { ChipDivider, ListPage, ListPageHeader } from "../records/list/page-frame.tsx";
import type { ViewFilter } from "../records/list/saved-views.ts";
import { SavedViewsBar } from "../records/list/saved-views-bar.tsx";
import { useViewCounts } from "../records/list/view-counts.ts";
import { EmptyState } from "../records/page-states.tsx";
import { useAppStore } from "../stores/app.ts";
import { SegmentedControl } from "../ui/choice.tsx";
import { useContextMenu } from "../ui/context-menu.tsx";
import { FilterChip } from "../ui/pill.tsx";
import { DealsBoard } from "./board/board.tsx";
import { DealDrawer } from "./drawer/drawer.tsx";
import {
  countDeals,
  DEAL_STATUSES,
  type DealFilter,
  type DealStatus,
  dealFilter,
  dealMatcher,
  isFiltered,
} from "./filter.ts";
import { useDealMenu } from "./menu.ts";
import { SummaryStrip } from "./summary.tsx";
import { DealsTable } from "./table.tsx";
import { useOpenDeal } from "./use-open-deal.ts";
import { usePipelineDeals } from "./use-pipeline-deals.ts";

const VIEW_KEY = "hv_deals_view";
type ViewMode = "kanban" | "list";

const UNFILTERED: DealFilter = { query: "", status: "all" };

const viewMatcher = (view: ViewFilter) => dealMatcher(dealFilter.read(view));

/** The stage for a new deal. Null while the dialog is closed. */
type NewDeal = { stageId?: string } | null;

export function DealsPage() {
  const navigate = useNavigate();
  const filterFields = useFilterFields("deal");
  const { fields } = filterFields;
  const [mode, setMode] = useState<ViewMode>(() =>
    localStorage.getItem(VIEW_KEY) === "list" ? "list" : "kanban",
  );
  const page = usePipelineDeals(fields, mode === "kanban");
  const { view, list, deals, shown, figures, shownFigures, stages, pipelines, pipeline } = page;
  const { filter, setFilter } = view;
  const countFor = useViewCounts(view.views, list.isPartial ? null : deals, fields, viewMatcher);
  const [adding, setAdding] = useState<NewDeal>(null);
  const { openMenu, menu } = useContextMenu();

  const { openDeal, open, close } = useOpenDeal(page.allDeals);
  const menuOf = useDealMenu(open);
  const refreshBadges = () => void useAppStore.getState().refreshBadges();

  function changeMode(next: ViewMode) {
    localStorage.setItem(VIEW_KEY, next);
    setMode(next);
  }

  const total = countDeals("all", figures);
  const shownOfTotal = `${shown.length.toLocaleString()} of ${total.toLocaleString()}`;
  const actions = (
    <>
      <SegmentedControl
        aria-label="View"
        value={mode}
        onChange={changeMode}
        options={[
          { value: "kanban", label: "Board", icon: Kanban },
          { value: "list", label: "Table", icon: Table2 },
        ]}
      />
      <FilterBuilder
        entity="deal"
        filterFields={filterFields}
        value={filter}
        onChange={setFilter}
      />
      <ToolbarButton icon={Upload} onClick={() => navigate("/import/deals")}>
        Import
      </ToolbarButton>
      <ListPrimaryAction data-new-action icon={Plus} onClick={() => setAdding({})}>
        New deal
      </ListPrimaryAction>
    </>
  );
  return (
    <ListPage>
      <ListPageHeader
        title="Deals"
        count={list.loading ? "" : shown.length === deals.length ? total : shownOfTotal}
        isRefreshing={list.refreshing}
        search={{
          value: filter.query,
          onChange: (query) => setFilter({ ...filter, query }),
          placeholder: "Search deals…",
        }}
        actions={actions}
        chips={
          <>
            {(Object.keys(DEAL_STATUSES) as DealStatus[]).map((status) => (
              <FilterChip
                key={status}
                label={DEAL_STATUSES[status].label}
                count={list.loading ? undefined : countDeals(status, figures)}
                active={status === filter.status}
                onClick={() => setFilter({ ...filter, status })}
              />
            ))}
            {(view.views.length > 0 || isFiltered(filter)) && (
              <>
                <ChipDivider />
                <SavedViewsBar
                  allLabel="No view"
                  allCount={list.loading ? undefined : total}
                  views={view.views}
                  countFor={countFor}
                  activeId={view.activeId}
                  onPick={view.pick}
                  canSave={isFiltered(filter) && view.isChanged}
                  onSave={view.save}
                  onDeleted={view.reload}
                />
              </>
            )}
          </>
        }
      />
      <SummaryStrip
        loading={list.loading}
        figures={figures}
        shown={shownFigures}
        stages={stages}
        pipelines={pipelines}
        pipeline={pipeline}
        onPipeline={page.choosePipeline}
      />
      <ActiveFilterChips fields={fields} value={filter} onChange={setFilter} />
      <ListBody
        noun="deals"
        list={{ ...list, rows: deals }}
        shown={shown.length}
        noMatches={["No deals match.", "Nothing here matches these filters."]}
        onClearFilters={() => view.leaveView(UNFILTERED)}
        empty={
          <EmptyState
            variant="plain"
            icon={Handshake}
            title="No deals yet."
            hint="A deal is a piece of work you are trying to win, moving through the stages of your pipeline. Rename the stages any time in Settings."
            actionLabel="New deal"
            onAction={() => setAdding({})}
          />
        }
      >
        {mode === "kanban" ? (
          <DealsBoard
            stages={stages}
            deals={shown}
            figures={shownFigures}
            openId={openDeal?.id}
            onOpen={open}
            onAdd={(stageId) => setAdding({ stageId })}
            onMenu={(event, deal) => openMenu(event, menuOf(deal))}
            onMove={page.move}
          />
        ) : (
          <DealsTable deals={shown} onOpen={open} menu={menuOf} />
        )}
      </ListBody>
      {menu}
      {openDeal && (
        <DealDrawer
          deal={openDeal}
          stages={page.allStages}
          pipelines={pipelines}
          onClose={close}
          onMove={page.move}
          onUpdate={page.applyChange}
        />
      )}
      <DealFormDialog
        open={adding !== null}
        initialStageId={adding?.stageId}
        pipelineId={pipelines.length > 1 ? pipeline?.id : undefined}
        onClose={() => setAdding(null)}
        onSaved={refreshBadges}
      />
    </ListPage>
  );
}
