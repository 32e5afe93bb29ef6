/** Placeholders that writers can use in messages, and their values. */
import type { CustomField } from "../../../bridge/contract/tags.ts";
import {
  type TemplateContact,
  type TemplateOptions,
  templateContactOf,
  templateVariables,
} from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { useAppStore } from "../../stores/app.ts";
import { homeCountry } from "../../ui/country.ts";
import { homeCurrencyCode } from "../../ui/money.ts";
import { useLoad } from "../../ui/use-load.ts";

export interface MergeField {
  token: string;
  label: string;
}

/** For texts to customers, which should not contain the value of a deal. */
export const SMS_MERGE_FIELDS: readonly MergeField[] = templateVariables.filter(
  ({ token }) => token !== "{{deal_value}}",
);

export const fieldToken = ({ field_key }: CustomField): string => `{{cf.${field_key}}}`;

/** Custom fields of contacts. Empty while loading or after an error. */
export function useContactFields(): readonly CustomField[] {
  const fields = useLoad(() => apiClient.customFields.list("contact"), []);
  return fields.state === "loaded" ? fields.value : [];
}

/** The values for a message to this contact, or `known` if the contact can't be loaded. */
export async function mergeValuesOf(
  contactId: string | null,
  known: TemplateContact = {},
): Promise<TemplateContact> {
  const contact = contactId && (await apiClient.contacts.get(contactId).catch(() => null));
  if (!contact) return known;
  const values = templateContactOf(contact);
  return { ...values, phone: values.phone ?? known.phone };
}

/** The user's name, and how their account writes prices and days. */
export const ownTemplateOptions = (): TemplateOptions => ({
  my_name: useAppStore.getState().displayName,
  currency: homeCurrencyCode(),
  country: homeCountry(),
});

/** Appends a token, with a space before it if needed. */
export const appendToken = (text: string, token: string): string =>
  text === "" || /[ \n]$/.test(text) ? text + token : `${text} ${token}`;
