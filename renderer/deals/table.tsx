import { useMemo, useState } from "react";
import { Link, useLocation } from "react-router";
import type { Deal } from "../../domain/api/deals.ts";
import type { SortDirection } from "../records/custom-field-values.ts";
import { TextCell } from "../records/list/cells.tsx";
import { RecordTable, type TableColumn } from "../records/list/record-table.tsx";
import { longDate } from "../records/panels/dates.ts";
import type { MenuItem } from "../ui/menu.tsx";
import { formatCents } from "../ui/money.ts";
import { ColourDot } from "../ui/pill.tsx";
import { FROM_BOARD } from "./use-open-deal.ts";

type SortableColumn = TableColumn<Deal> & {
  /** Returns the value by which the column is sorted. */
  sortValue: (deal: Deal) => string | number;
  firstDirection: SortDirection;
};

const text = (value: string | null) => value?.toLowerCase() ?? "";

const DEAL_COLUMNS: SortableColumn[] = [
  {
    key: "contact",
    label: "Contact",
    width: 200,
    sortValue: (deal) => text(deal.contact_name),
    firstDirection: "asc",
    render: ({ contact_name }) => <TextCell>{contact_name}</TextCell>,
  },
  {
    key: "stage",
    label: "Stage",
    width: 170,
    sortValue: (deal) => text(deal.stage_name),
    firstDirection: "asc",
    render: ({ stage_name, stage_color }) => (
      <TextCell>
        {stage_name && (
          <span className="flex items-center gap-2">
            <ColourDot color={stage_color ?? "var(--muted)"} />
            <span className="truncate">{stage_name}</span>
          </span>
        )}
      </TextCell>
    ),
  },
  {
    key: "value",
    label: "Value",
    width: 130,
    align: "right",
    sortValue: (deal) => deal.value_cents,
    firstDirection: "desc",
    render: ({ value_cents }) => formatCents(value_cents),
  },
  {
    key: "close",
    label: "Expected close",
    width: 150,
    sortValue: (deal) => deal.close_date ?? "",
    firstDirection: "asc",
    render: ({ close_date }) => <TextCell muted>{longDate(close_date)}</TextCell>,
  },
  {
    key: "created",
    label: "Created",
    width: 150,
    sortValue: (deal) => deal.created_at,
    firstDirection: "desc",
    render: ({ created_at }) => <TextCell muted>{longDate(created_at)}</TextCell>,
  },
];
const COLUMNS = DEAL_COLUMNS.map((column) => ({ ...column, sortable: true }));

interface DealsTableProps {
  deals: readonly Deal[];
  onOpen: (deal: Deal) => void;
  menu: (deal: Deal) => readonly MenuItem[];
}

export function DealsTable({ deals, onOpen, menu }: DealsTableProps) {
  const [sort, setSort] = useState<{ key: string; dir: SortDirection }>({
    key: "created",
    dir: "desc",
  });
  const rows = useMemo(() => sorted(deals, sort.key, sort.dir), [deals, sort]);
  return (
    <RecordTable
      label="Deals"
      rows={rows}
      columns={COLUMNS}
      nameWidth={320}
      renderName={nameCell}
      nameOf={({ title }) => title}
      sortKey={sort.key}
      sortDir={sort.dir}
      onSort={(key) => {
        const first = COLUMNS.find((column) => column.key === key)?.firstDirection ?? "asc";
        const flipped = sort.dir === "asc" ? "desc" : "asc";
        setSort({ key, dir: key === sort.key ? flipped : first });
      }}
      onRowClick={onOpen}
      rowMenu={menu}
    />
  );
}

const nameCell = (deal: Deal) => <DealLink {...deal} />;

function DealLink({ id, title }: Deal) {
  const { search } = useLocation();
  return (
    <Link to={`/deals/${id}${search}`} state={FROM_BOARD}>
      {title}
    </Link>
  );
}

function sorted(deals: readonly Deal[], key: string, dir: SortDirection): Deal[] {
  const of =
    COLUMNS.find((column) => column.key === key)?.sortValue ?? ((deal) => text(deal.title));
  const sign = dir === "asc" ? 1 : -1;
  return deals.toSorted((a, b) => {
    const [valueA, valueB] = [of(a), of(b)];
    return valueA === valueB ? 0 : valueA < valueB ? -sign : sign;
  });
}
