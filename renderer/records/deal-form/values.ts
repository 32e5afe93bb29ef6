/** Converts between a deal and the values of its form. */
import type { Deal, DealFields } from "../../../domain/api/deals.ts";
import type { RecordTag } from "../../../domain/api/tags.ts";
import { readAmount } from "../../../domain/typed.ts";
import { asUserWrites } from "../../ui/decimal.ts";
import { homeCurrencyCode } from "../../ui/money.ts";
import type { PickedContact } from "../picks.ts";
import type { PickedRecord } from "../record-picker.tsx";

export interface DealValues {
  title: string;
  stage_id: string;
  /** In the home currency, as typed. */
  value: string;
  contact: PickedRecord | null;
  company: DealCompany | null;
  close_date: string;
  notes: string;
  tags: RecordTag[];
  /** Text in the tag field that isn't added yet. */
  typedTag: string;
}

export interface DealCompany extends PickedRecord {
  /** Filled in from the contact, and removed with it. */
  isContacts?: boolean;
}

/** Adds the contact's company, unless the user chose another one. */
export function withContact(
  contact: PickedContact | null,
  company: DealCompany | null,
): Pick<DealValues, "contact" | "company"> {
  const own = contact?.company ? { ...contact.company, isContacts: true } : null;
  return { contact, company: company && !company.isContacts ? company : own };
}

export const NO_DEAL: DealValues = {
  title: "",
  stage_id: "",
  value: "",
  contact: null,
  company: null,
  close_date: "",
  notes: "",
  tags: [],
  typedTag: "",
};

export function dealValues(deal: Deal): DealValues {
  const { contact_id, contact_name, company_id, company_name } = deal;
  return {
    title: deal.title,
    stage_id: deal.stage_id,
    value: deal.value_cents ? String(deal.value_cents / 100) : "",
    contact: contact_id && contact_name !== null ? { id: contact_id, name: contact_name } : null,
    company: company_id && company_name !== null ? { id: company_id, name: company_name } : null,
    close_date: deal.close_date?.slice(0, 10) ?? "",
    notes: deal.notes ?? "",
    tags: deal.tags,
    typedTag: "",
  };
}

/** Reads "8,500.00" and "8.500,00". Returns null if it is no amount. */
export function typedCents(text: string): number | null {
  // The user may be about to type "8500.50".
  const typed = text.trim().replace(/[.,]$/, "");
  if (!typed) return 0;
  const cents = readAmount(typed, asUserWrites(homeCurrencyCode()));
  return cents !== null && cents >= 0 ? cents : null;
}

export function dealFields(values: DealValues, changed: Partial<DealValues> = values): DealFields {
  const fields: DealFields = {};
  if ("title" in changed) fields.title = values.title.trim();
  if ("stage_id" in changed) fields.stage_id = values.stage_id;
  if ("value" in changed) fields.value_cents = typedCents(values.value) ?? 0;
  if ("contact" in changed) fields.contact_id = values.contact?.id ?? null;
  if ("company" in changed) fields.company_id = values.company?.id ?? null;
  if ("close_date" in changed) fields.close_date = values.close_date || null;
  if ("notes" in changed) fields.notes = values.notes.trim() || null;
  return fields;
}
