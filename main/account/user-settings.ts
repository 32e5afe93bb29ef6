/** Settings that belong to one user of this computer. Their keys contain the user's id. */
import { getSetting } from "../store/settings.ts";
import { resolveUserId } from "./session.ts";

/** "email" is the address for replies to the user's emails. */
const USER_KEYS = ["email", "confirm_deletes"];

export const settingKey = async (key: string): Promise<string> =>
  USER_KEYS.includes(key) ? `${key}:${await resolveUserId()}` : key;

/** The keys are without the user's id. */
export async function userSettings(): Promise<Record<string, string | null>> {
  const values = USER_KEYS.map(async (key) => [
    key,
    await settingKey(key).then(getSetting, () => null),
  ]);
  return Object.fromEntries(await Promise.all(values));
}
