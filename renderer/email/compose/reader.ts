/** Whose name goes into a letter, and how it gets there. */
import type { Contact } from "../../../domain/api/contacts.ts";
import { firstRecipientAddress } from "../../../domain/email-text.ts";
import {
  holdBraces,
  renderMessageTemplate,
  templateContactOf,
} from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { contactFullName } from "../../records/contact-name.ts";
import type { Recipient } from "../../records/messages/filled-template.tsx";
import { useAppStore } from "../../stores/app.ts";
import { homeCurrencyCode } from "../../ui/money.ts";

export type KnownReader = Pick<Contact, "id"> & Partial<Contact>;

/** What is filled already can be filled again: their values are no placeholders. */
export type Reader = Recipient<"subject" | "body">;

/** With what is known of them just now. Whoever only types a known address means that contact, too. */
export async function findReader(chosen: KnownReader | null, to: string): Promise<Reader> {
  const contact = (chosen && (await presently(chosen))) ?? (await contactAt(to));
  const values = contact ? templateContactOf(contact) : {};
  const my_name = useAppStore.getState().displayName;
  return {
    id: contact?.id ?? null,
    name: contactFullName(contact ?? {}),
    fill: (text) =>
      renderMessageTemplate(text, values, {
        my_name,
        currency: homeCurrencyCode(),
        encode: holdBraces,
      }),
  };
}

/** Null for who was deleted meanwhile. */
const presently = (known: KnownReader): Promise<KnownReader | null> =>
  apiClient.contacts.get(known.id).catch(() => known);

async function contactAt(to: string): Promise<KnownReader | null> {
  const email = firstRecipientAddress(to);
  if (!email) return null;
  const [first] = await apiClient.contacts.findDuplicates({ email }).catch(() => []);
  return first ? presently(first) : null;
}
