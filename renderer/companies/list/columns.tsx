import { Link } from "react-router";
import type { CustomField } from "../../../bridge/contract/tags.ts";
import type { Company } from "../../../domain/api/companies.ts";
import type { COMPANY_FIELDS } from "../../../domain/fields/companies.ts";
import type { ForEachField } from "../../../domain/fields/table.ts";
import { CompanyAvatar } from "../../records/company-avatar.tsx";
import { TextCell } from "../../records/list/cells.tsx";
import { customFieldColumn } from "../../records/list/custom-column.tsx";
import { type ColumnOf, type TableColumn, tableColumns } from "../../records/list/record-table.tsx";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { formatRelativeTime } from "../../ui/dates.ts";
import { formatCents } from "../../ui/money.ts";

export const NAME_WIDTH = 268;

const count = (value: number) => <TextCell>{value > 0 && value.toLocaleString()}</TextCell>;

const COMPANY_TABLE_COLUMNS: ForEachField<typeof COMPANY_FIELDS, ColumnOf<Company>> = {
  name: null,
  industry: {
    label: "Industry",
    width: 180,
    sortable: true,
    render: ({ industry }) => <TextCell>{industry}</TextCell>,
  },
  city: {
    label: "Location",
    width: 170,
    sortable: true,
    render: ({ city }) => <TextCell>{city}</TextCell>,
  },
  website: null,
  state: null,
  country: null,
  notes: null,
  contact_count: {
    label: "Contacts",
    width: 110,
    align: "right",
    sortable: true,
    render: ({ contact_count }) => count(contact_count),
  },
  deal_count: {
    label: "Deals",
    width: 120,
    align: "right",
    sortable: true,
    render: ({ deal_count }) => count(deal_count),
  },
  revenue_cents: {
    label: "Revenue",
    width: 130,
    align: "right",
    sortable: true,
    render: ({ revenue_cents: cents }) => <TextCell>{cents !== 0 && formatCents(cents)}</TextCell>,
  },
  last_activity_at: {
    label: "Last activity",
    width: 140,
    sortable: true,
    render: ({ last_activity_at }) => (
      <TextCell muted>{formatRelativeTime(last_activity_at)}</TextCell>
    ),
  },
};

export const companyColumns = (customFields: readonly CustomField[]): TableColumn<Company>[] => [
  ...tableColumns(COMPANY_TABLE_COLUMNS),
  ...customFields.map(customFieldColumn<Company>),
];

export const companyNameCell = ({ id, name }: Company) => (
  <span className="flex items-center gap-2.5">
    <CompanyAvatar name={name} />
    <Link to={`/companies/${id}`} {...FROM_LIST} className="truncate">
      {name}
    </Link>
  </span>
);
