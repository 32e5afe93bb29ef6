/** Finds the contact whose values fill the placeholders of an email. */
import type { Contact } from "../../../domain/api/contacts.ts";
import { firstRecipientAddress } from "../../../domain/email-text.ts";
import {
  protectBraces,
  renderMessageTemplate,
  templateContactOf,
} from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { contactFullName } from "../../records/contact-name.ts";
import type { Recipient } from "../../records/messages/filled-template.tsx";
import { ownTemplateOptions } from "../../records/messages/merge-fields.ts";

export type KnownContact = Pick<Contact, "id"> & Partial<Contact>;

/** `fill` can be applied again to its own result, because it never takes a contact's values for placeholders. */
export type EmailRecipient = Recipient<"subject" | "body">;

/** Loads the contact's present values. If no contact was chosen, looks for one with the typed address. */
export async function findRecipient(
  chosen: KnownContact | null,
  to: string,
): Promise<EmailRecipient> {
  const contact = (chosen && (await reloadContact(chosen))) ?? (await contactAt(to));
  const values = contact ? templateContactOf(contact) : {};
  return {
    id: contact?.id ?? null,
    name: contactFullName(contact ?? {}),
    fill: (text) =>
      renderMessageTemplate(text, values, { ...ownTemplateOptions(), encode: protectBraces }),
  };
}

/** Returns null if the contact was deleted meanwhile. */
const reloadContact = (known: KnownContact): Promise<KnownContact | null> =>
  apiClient.contacts.get(known.id).catch(() => known);

async function contactAt(to: string): Promise<KnownContact | null> {
  const email = firstRecipientAddress(to);
  if (!email) return null;
  const [first] = await apiClient.contacts.findDuplicates({ email }).catch(() => []);
  return first ? reloadContact(first) : null;
}
