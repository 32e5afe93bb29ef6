import { Pencil } from "lucide-react";
import type { ReactNode } from "react";
import type { CompanyDetail } from "../../../bridge/contract/companies.ts";
import type { COMPANY_FIELDS } from "../../../domain/fields/companies.ts";
import type { ForEachField } from "../../../domain/fields/table.ts";
import { apiClient } from "../../api/client.ts";
import { withCustomFieldValues } from "../../records/custom-field-values.ts";
import { AddressList } from "../../records/details/addresses.tsx";
import { CustomFieldsPanel } from "../../records/details/custom-fields.tsx";
import { recordAddresses } from "../../records/filter/match.ts";
import { FieldRow } from "../../records/page/panel.tsx";
import { longDate } from "../../records/panels/dates.ts";
import { CardAction, SideCard } from "../../ui/card.tsx";
import { websiteLink, websiteText } from "./website.ts";

interface CompanyDetailsProps {
  company: CompanyDetail;
  onEdit: () => void;
  change: (change: (company: CompanyDetail) => CompanyDetail) => void;
}

type Row = (company: CompanyDetail) => ReactNode;

const ROWS: ForEachField<typeof COMPANY_FIELDS, Row> = {
  name: null,
  industry: ({ industry }) => <FieldRow label="Industry">{industry}</FieldRow>,
  website: ({ website }) => (
    <FieldRow label="Website">
      {website && (
        <a href={websiteLink(website) ?? undefined} target="_blank" rel="noopener noreferrer">
          {websiteText(website)}
        </a>
      )}
    </FieldRow>
  ),
  city: ({ city }) => <FieldRow label="City">{city}</FieldRow>,
  state: null,
  country: null,
  people: ({ contact_count }) => (
    <FieldRow label="People">{contact_count > 0 && contact_count.toLocaleString()}</FieldRow>
  ),
  created_at: ({ created_at }) => <FieldRow label="Added">{longDate(created_at)}</FieldRow>,
  notes: ({ notes }) =>
    notes && (
      <FieldRow label="About">
        <span className="whitespace-pre-line">{notes}</span>
      </FieldRow>
    ),
};

export function CompanyDetails({ company, onEdit, change }: CompanyDetailsProps) {
  const { id } = company;

  async function reload() {
    const fresh = await apiClient.companies.get(id);
    if (fresh) change(() => fresh);
  }

  return (
    <>
      <SideCard
        rows
        title="Details"
        action={
          <CardAction icon={Pencil} onClick={onEdit}>
            Edit
          </CardAction>
        }
      >
        {Object.entries(ROWS).map(([name, Row]) => Row && <Row key={name} {...company} />)}
      </SideCard>
      <CustomFieldsPanel
        entity="company"
        record={company}
        onSaved={(values) => change((now) => withCustomFieldValues(now, values))}
      />
      <AddressList
        recordId={id}
        addresses={recordAddresses(company)}
        operations={apiClient.companies.addresses}
        onChanged={reload}
      />
    </>
  );
}
