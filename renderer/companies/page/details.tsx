/** What a company's page tells beside the tabs. */
import type { CompanyDetail } from "../../../bridge/contract/companies.ts";
import { apiClient } from "../../api/client.ts";
import { AddressList } from "../../records/details/addresses.tsx";
import { CustomFieldsPanel } from "../../records/details/custom-fields.tsx";
import { recordAddresses } from "../../records/filter/match.ts";
import { withCustomFieldValues } from "../../records/own-fields.ts";
import { FieldRow, PanelActionButton, RecordPanel } from "../../records/page/panel.tsx";
import { longDate } from "../../records/panels/dates.ts";
import { websiteLink, websiteText } from "./website.ts";

interface CompanyDetailsProps {
  company: CompanyDetail;
  /** How many people belong to it. */
  people: number;
  onEdit: () => void;
  change: (change: (company: CompanyDetail) => CompanyDetail) => void;
}

export function CompanyDetails({ company, people, onEdit, change }: CompanyDetailsProps) {
  const { id, industry, website, city, notes, created_at } = company;
  const { addresses } = apiClient.companies;

  async function readAgain() {
    const fresh = await apiClient.companies.get(id);
    if (fresh) change(() => fresh);
  }

  return (
    <>
      <RecordPanel
        title="Details"
        action={<PanelActionButton onClick={onEdit}>Edit</PanelActionButton>}
      >
        <FieldRow label="Industry">{industry}</FieldRow>
        <FieldRow label="Website">
          {website && (
            <a href={websiteLink(website) ?? undefined} target="_blank" rel="noopener noreferrer">
              {websiteText(website)}
            </a>
          )}
        </FieldRow>
        <FieldRow label="City">{city}</FieldRow>
        <FieldRow label="People">{people > 0 && people.toLocaleString()}</FieldRow>
        <FieldRow label="Added">{longDate(created_at)}</FieldRow>
        {notes && (
          <FieldRow label="About">
            <span className="whitespace-pre-line">{notes}</span>
          </FieldRow>
        )}
      </RecordPanel>
      <CustomFieldsPanel
        entity="company"
        record={company}
        onSaved={(values) => change((now) => withCustomFieldValues(now, values))}
      />
      <AddressList
        recordId={id}
        addresses={recordAddresses(company)}
        operations={{
          create: (fields) => addresses.create(id, fields),
          update: (address, fields) => addresses.update(id, address, fields),
          delete: (address) => addresses.delete(id, address),
        }}
        onChanged={readAgain}
      />
    </>
  );
}
