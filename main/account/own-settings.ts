/**
 * Of what this computer remembers, what belongs to whoever is signed in: the next one mustn't write in their name, nor
 * go without a question that only they could do without.
 */
import { getSetting } from "../store/settings.ts";
import { resolveUserId } from "./session.ts";

/** "email" is where the user wants the answers to their mails. */
const OWN = ["email", "confirm_deletes"];

export const settingKey = async (key: string): Promise<string> =>
  OWN.includes(key) ? `${key}:${await resolveUserId()}` : key;

/** Each by its plain name; none without a user. */
export async function ownSettings(): Promise<Record<string, string | null>> {
  const values = OWN.map(async (key) => [key, await settingKey(key).then(getSetting, () => null)]);
  return Object.fromEntries(await Promise.all(values));
}
