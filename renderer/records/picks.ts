/** The best matches of the service for what somebody types to choose a record. */
import { apiClient } from "../api/client.ts";
import { contactFullName } from "./contact-name.ts";
import type { PickedRecord } from "./record-picker.tsx";

export async function findCompanies(text: string): Promise<PickedRecord[]> {
  const companies = await apiClient.companies.pick(text);
  return companies.map(({ id, name, city }) => ({ id, name, detail: city }));
}

export async function findContacts(text: string): Promise<PickedRecord[]> {
  const contacts = await apiClient.contacts.pick(text);
  return contacts.map((contact) => {
    const { id, company_name, email } = contact;
    return { id, name: contactFullName(contact), detail: company_name || email };
  });
}
