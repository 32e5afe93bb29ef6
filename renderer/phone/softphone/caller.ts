/** Whose number it is. */
import { apiClient } from "../../api/client.ts";
import type { Party } from "../../stores/phone.ts";

/** Shorter ones are extensions and services, and fit half the contacts. */
const SHORTEST = 7;
const MOST_NAMES = 3;

type Known = Pick<Party, "contactId" | "contactName">;

export async function lookUpCaller(number: string | null): Promise<Known> {
  const phone = (number ?? "").replace(/\D/g, "");
  const known =
    phone.length < SHORTEST
      ? []
      : await apiClient.contacts.findDuplicates({ phone }).catch(() => []);
  // Whoever picks up greets nobody by the name of another in the household.
  const names = new Set(
    known.map(({ first_name, last_name }) => `${first_name ?? ""} ${last_name ?? ""}`.trim()),
  );
  const contactName = [...names].filter(Boolean).slice(0, MOST_NAMES).join(" or ") || null;
  return { contactId: known[0]?.id ?? null, contactName };
}
