/** The best matches of the service for what somebody types to choose a record. */
import type { Contact } from "../../domain/api/contacts.ts";
import { apiClient } from "../api/client.ts";
import { contactFullName } from "./contact-name.ts";
import type { PickedRecord } from "./record-picker.tsx";

export async function findCompanies(text: string): Promise<PickedRecord[]> {
  const companies = await apiClient.companies.pick(text);
  return companies.map(({ id, name, city }) => ({ id, name, detail: city }));
}

export interface PickedContact extends PickedRecord {
  email: string | null;
  company: PickedRecord | null;
}

export async function findContacts(text: string): Promise<PickedContact[]> {
  const contacts = await apiClient.contacts.pick(text);
  return contacts.map(pickedContact);
}

type Known = Pick<
  Contact,
  "id" | "first_name" | "last_name" | "company_id" | "company_name" | "email"
>;

export function pickedContact(contact: Known): PickedContact {
  const { id, company_id, company_name, email } = contact;
  const company = company_id && company_name ? { id: company_id, name: company_name } : null;
  return { id, name: contactFullName(contact), detail: company_name || email, email, company };
}
