/** Whose number it is. */
import { apiClient } from "../../api/client.ts";
import type { Party } from "../../stores/phone.ts";

/** Shorter ones are extensions and services, and fit half the contacts. */
const SHORTEST = 7;

type Known = Pick<Party, "contactId" | "contactName">;

export async function lookUpCaller(number: string | null): Promise<Known> {
  const phone = (number ?? "").replace(/\D/g, "");
  const [contact] =
    phone.length < SHORTEST
      ? []
      : await apiClient.contacts.findDuplicates({ phone }).catch(() => []);
  if (!contact) return { contactId: null, contactName: null };
  const { id, first_name, last_name } = contact;
  return { contactId: id, contactName: `${first_name ?? ""} ${last_name ?? ""}`.trim() || null };
}
