/** What a message may take from its recipient, as writers are offered it. */
import type { CustomField } from "../../../bridge/contract/tags.ts";
import {
  type TemplateContact,
  templateContactOf,
  templateVariables,
} from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";

export interface MergeField {
  token: string;
  label: string;
}

/** In texts, where what a deal is worth has no business. */
export const SMS_MERGE_FIELDS: readonly MergeField[] = templateVariables.filter(
  ({ token }) => token !== "{{deal_value}}",
);

export const fieldToken = ({ field_key }: CustomField): string => `{{cf.${field_key}}}`;

/** The contacts' own fields; none while they load or when they can't be had. */
export function useContactFields(): readonly CustomField[] {
  const fields = useLoad(() => apiClient.customFields.list("contact"), []);
  return fields.state === "loaded" ? fields.value : [];
}

/** What fills a message to this contact; `known` when the contact can't be read. */
export async function mergeValuesOf(
  contactId: string | null,
  known: TemplateContact = {},
): Promise<TemplateContact> {
  const contact = contactId && (await apiClient.contacts.get(contactId).catch(() => null));
  if (!contact) return known;
  const values = templateContactOf(contact);
  return { ...values, phone: values.phone ?? known.phone };
}

/** Adds a token at the end, after a blank where words would run together. */
export const appendToken = (text: string, token: string): string =>
  text === "" || /[ \n]$/.test(text) ? text + token : `${text} ${token}`;
