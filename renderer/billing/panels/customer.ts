import { apiClient } from "../../api/client.ts";
import type { PageRecord } from "../../stores/record-parts.ts";
import type { DocumentKind } from "../kinds.ts";

export interface CustomerIds {
  contact_id: string | null;
  company_id: string | null;
}

export const customerIds = (record: PageRecord): CustomerIds => ({
  contact_id: record.kind === "contact" ? record.contact.id : null,
  company_id: record.kind === "company" ? record.company.id : null,
});

/** Returns only the id that is set, as filters of lists need it. */
export const billedTo = ({ contact_id, company_id }: CustomerIds) =>
  contact_id ? { contact_id } : { company_id: company_id ?? "" };

/** Null if the customer was only typed. */
export const pageOf = ({ contact_id, company_id }: CustomerIds): string | null =>
  contact_id ? `/contacts/${contact_id}` : company_id && `/companies/${company_id}`;

/** Loads the sums and counts of the customer's invoices, with only one invoice. */
export const owedBy = (record: PageRecord) =>
  apiClient.invoices.list({ ...billedTo(customerIds(record)), limit: 1 });

export const countInvoices = async (record: PageRecord): Promise<number> =>
  (await owedBy(record)).total;

export const newFor = (kind: DocumentKind, { contact_id, company_id }: CustomerIds) =>
  `/${kind}s/new?${contact_id ? `contact=${contact_id}` : `company=${company_id}`}`;
