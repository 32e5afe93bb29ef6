import { FileSignature, FileText, Plus, Send } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { Link, useNavigate, useSearchParams } from "react-router";
import type { SigningStatus } from "../../../domain/api/documents.ts";
import { apiClient } from "../../api/client.ts";
import { ListPrimaryAction, ToolbarButton } from "../../records/list/buttons.tsx";
import { ListBody } from "../../records/list/list-body.tsx";
import { MoreButton } from "../../records/list/more.tsx";
import { ListFooter, ListPage } from "../../records/list/page-frame.tsx";
import { RecordTable, type TableColumn, tableColumns } from "../../records/list/record-table.tsx";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { countOf } from "../../ui/counts.ts";
import { FilterChip } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { prepareToOpen } from "../pdf/open.ts";
import { REQUEST_COLUMNS, TEMPLATE_COLUMNS } from "./columns.tsx";
import { useRequests } from "./use-requests.ts";

const TABS = { waiting: "Waiting", signed: "Signed", all: "All", templates: "Templates" };
type Tab = keyof typeof TABS;

const STATUSES: Partial<Record<Tab, SigningStatus>> = { waiting: "sent", signed: "completed" };
const NOTHING = {
  waiting: "Nothing waiting for a signature",
  signed: "Nothing signed yet",
  all: "No documents yet",
};

export function DocumentsPage() {
  const navigate = useNavigate();
  const [query, setQuery] = useSearchParams();
  const asked = query.get("tab") ?? "";
  const tab = (asked in TABS ? asked : "waiting") as Tab;
  const requests = useRequests(STATUSES[tab] ?? null);
  const templates = useLoad(() => apiClient.documents.templates.list(), []);
  const isLoaded = !requests.loading && templates.state !== "loading";
  useEffect(() => {
    if (!isLoaded) return;
    const soon = requestIdleCallback(prepareToOpen);
    return () => cancelIdleCallback(soon);
  }, [isLoaded]);
  const templateRows = templates.state === "loaded" ? templates.value : [];
  const counts: Partial<Record<Tab, number>> = {
    waiting: requests.waiting,
    templates: templateRows.length || undefined,
  };
  const sendOne = () => navigate("/documents/send");
  const addTemplate = () => navigate("/documents/templates/new");
  return (
    <ListPage>
      <header className="flex shrink-0 flex-col gap-3 px-(--content-inset) pt-5 pb-3">
        <div className="flex min-h-8.5 flex-wrap items-center gap-2">
          <h1 className="flex-1 text-title">Documents</h1>
          <ToolbarButton icon={Plus} onClick={addTemplate}>
            New template
          </ToolbarButton>
          <ListPrimaryAction data-new-action icon={Send} onClick={sendOne}>
            Send for signing
          </ListPrimaryAction>
        </div>
        <p className="max-w-200 text-second">
          Send consent forms, agreements and contracts to sign online. Set up a form once as a
          template, then send it to anyone.
        </p>
        <div className="flex flex-wrap items-center gap-1.5">
          {(Object.keys(TABS) as Tab[]).map((key) => (
            <FilterChip
              key={key}
              label={TABS[key]}
              count={counts[key]}
              active={key === tab}
              onClick={() => setQuery({ tab: key }, { replace: true })}
            />
          ))}
        </div>
      </header>
      {tab === "templates" ? (
        <List
          noun="template"
          list={{
            rows: templateRows,
            loading: templates.state === "loading",
            error: templates.state === "loading" ? null : (templates.error ?? null),
            reload: templates.reload,
          }}
          nameOf={({ name }) => name}
          to="/documents/templates/"
          columns={TEMPLATES}
          empty={
            <EmptyState
              variant="plain"
              className="flex-1"
              icon={FileText}
              title="No templates yet"
              hint="A template is a form you send again and again — a consent form, an intake form, your terms. Upload it once, mark where people sign, and send it in two clicks."
              actionLabel="Create a template"
              onAction={addTemplate}
            />
          }
        />
      ) : (
        <List
          key={tab}
          noun="document"
          list={requests}
          nameOf={({ title }) => title}
          to="/documents/"
          columns={REQUESTS}
          more={requests.hasMore && <MoreButton of={requests} label="Show older documents" />}
          empty={
            <EmptyState
              variant="plain"
              className="flex-1"
              icon={FileSignature}
              title={NOTHING[tab]}
              hint="Send a document and it shows here until everyone has signed. The signed copy is emailed to everyone and kept here."
              actionLabel="Send for signing"
              onAction={sendOne}
            />
          }
        />
      )}
    </ListPage>
  );
}

const REQUESTS = tableColumns(REQUEST_COLUMNS);
const TEMPLATES = tableColumns(TEMPLATE_COLUMNS);

interface ListProps<Row extends { id: string }> {
  noun: string;
  list: { rows: readonly Row[]; loading: boolean; error: string | null; reload: () => void };
  nameOf: (row: Row) => string;
  /** The address of a row's page, without its id. */
  to: string;
  columns: readonly TableColumn<Row>[];
  more?: ReactNode;
  empty: ReactNode;
}

function List<Row extends { id: string }>(props: ListProps<Row>) {
  const { noun, list, nameOf, to, columns, more, empty } = props;
  const { rows } = list;
  const navigate = useNavigate();
  const open = ({ id }: Row) => navigate(to + id, FROM_LIST);
  return (
    <>
      <ListBody
        noun={`${noun}s`}
        list={list}
        shown={rows.length}
        onClearFilters={() => {}}
        empty={empty}
      >
        <RecordTable
          label={`${noun.charAt(0).toUpperCase()}${noun.slice(1)}s`}
          rows={rows}
          columns={columns}
          nameWidth={256}
          nameOf={nameOf}
          renderName={(row) => (
            <Link to={to + row.id} {...FROM_LIST}>
              {nameOf(row)}
            </Link>
          )}
          onRowClick={open}
        />
      </ListBody>
      {rows.length > 0 && (
        <ListFooter
          label={
            <>
              {countOf(rows.length, noun)}
              {more}
            </>
          }
        />
      )}
    </>
  );
}
