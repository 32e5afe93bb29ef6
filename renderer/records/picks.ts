/** Finds companies and contacts by typed text, and creates new ones that a form names. */
import type { Contact } from "../../domain/api/contacts.ts";
import { splitFullName } from "../../domain/names.ts";
import { apiClient } from "../api/client.ts";
import { contactFullName } from "./contact-name.ts";
import type { PickedRecord } from "./record-picker.tsx";

export async function findCompanies(text: string): Promise<PickedRecord[]> {
  const companies = await apiClient.companies.pick(text);
  return companies.map(({ id, name, city }) => ({ id, name, detail: city }));
}

/** Returns a link without its name, which is loaded later. */
export const linkTo = (id: string | null | undefined): PickedRecord | null =>
  id ? { id, name: "" } : null;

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

/** Creates the company if the user typed a new name, and returns it. */
export async function createCompanyIfNew(
  picked: PickedRecord | null,
): Promise<PickedRecord | null> {
  if (!picked || picked.id) return picked;
  const { id, name } = await apiClient.companies.create({ name: picked.name });
  return { id, name };
}

/** Creates the contact if the user typed a new name. A new contact is linked to the company. */
export async function createContactIfNew(
  picked: PickedRecord | null,
  company: PickedRecord | null,
): Promise<PickedRecord | null> {
  if (!picked || picked.id) return picked;
  const { first_name, last_name } = splitFullName(picked.name);
  const { id } = await apiClient.contacts.create({
    first_name: first_name ?? picked.name,
    last_name,
    company_id: company?.id ?? null,
  });
  return { id, name: picked.name };
}
