import { apiClient } from "../../api/client.ts";
import type { Party } from "../../stores/phone.ts";

/** Shorter numbers are extensions or services, and would match many contacts. */
const MIN_DIGITS = 7;
const MAX_NAMES = 3;

type Known = Pick<Party, "contactId" | "contactName">;

export async function lookUpCaller(number: string | null): Promise<Known> {
  const phone = (number ?? "").replace(/\D/g, "");
  const contacts =
    phone.length < MIN_DIGITS
      ? []
      : await apiClient.contacts.findDuplicates({ phone }).catch(() => []);
  // Several people may share a number. Show all names, so that the user doesn't greet the wrong person.
  const names = new Set(
    contacts.map(({ first_name, last_name }) => `${first_name ?? ""} ${last_name ?? ""}`.trim()),
  );
  const contactName = [...names].filter(Boolean).slice(0, MAX_NAMES).join(" or ") || null;
  return { contactId: contacts[0]?.id ?? null, contactName };
}
