/**
 * The addresses to which Twilio sends the texts and calls of the user's numbers. The former addresses are stored, and
 * restored when a number is disconnected. An address that somebody else has set since, such as another computer with
 * Halvery, stays.
 */
import { publicAddress } from "../core/http/public-address.ts";
import type { OwnedNumber, Twilio } from "../core/providers/twilio.ts";
import type { Service } from "../core/service.ts";
import { type Account, insert, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { lastTextInBackup } from "./since-backup.ts";

export interface Line {
  id: string;
  phone_number: string;
  sid: string;
  account_sid: string;
  /** The former address for texts, as JSON. Null while Twilio doesn't send texts here. */
  former: string | null;
  /** The same for its calls. */
  former_voice: string | null;
  /** The address for calls that Halvery has set. */
  voice_address: string | null;
  /** When texts to this number were last fetched. */
  asked_at: string | null;
  /** Texts from before belong to the program that used the number then. */
  created_at: string;
}

export function lineOf(db: Db, phoneNumber: string): Line | undefined {
  return db.get("SELECT * FROM twilio_lines WHERE phone_number = ?", phoneNumber);
}

/** Stores the present account and id, because a number can move between an account and its subaccounts. */
export function storeLine(tx: Tx, { phone_number, sid, account_sid }: OwnedNumber): void {
  const line = lineOf(tx, phone_number);
  if (!line) {
    const created_at = lastTextInBackup(tx, phone_number) ?? tx.now;
    insert(tx, "twilio_lines", { phone_number, sid, account_sid, created_at });
  } else if (line.sid !== sid || line.account_sid !== account_sid) {
    update(tx, "twilio_lines", line.id, { sid, account_sid });
  }
}

export async function findOwned(
  twilio: Twilio,
  phoneNumber: string,
  lastAccountSid?: string,
): Promise<OwnedNumber | undefined> {
  const [own] = await twilio.numbers(undefined, phoneNumber);
  if (own) return own;
  const subaccounts = (await twilio.subaccounts()).map(({ sid }) => sid);
  // Looks first where the number was last.
  subaccounts.sort((a, b) => Number(b === lastAccountSid) - Number(a === lastAccountSid));
  for (const sid of subaccounts) {
    const [found] = await twilio.numbers(sid, phoneNumber);
    if (found) return found;
  }
  return undefined;
}

export const incomingPath = (accountId: string) => `/twilio/${accountId}/texts`;

export const textsComeHere = ({ id }: Account, { sms_url, sms_application_sid }: OwnedNumber) =>
  sms_url.endsWith(incomingPath(id)) && !sms_application_sid;

/** Twilio would prefer an application or a trunk to the address. */
export const callsComeHere = (line: Line | undefined, owned: OwnedNumber): boolean =>
  owned.voice_url === line?.voice_address && !owned.voice_application_sid && !owned.trunk_sid;

/** With a public address, Twilio sends texts to the service at once. Otherwise they are fetched. */
export async function routeTextsHere(
  service: Service,
  account: Account,
  twilio: Twilio,
  owned: OwnedNumber,
): Promise<void> {
  const base = publicAddress(service);
  if (!base) return;
  const address = `${base}${incomingPath(account.id)}`;
  const { sms_url, sms_method, sms_application_sid: application } = owned;
  const isOurs = textsComeHere(account, owned);
  if (isOurs && sms_url === address && lineOf(account, owned.phone_number)?.former) return;
  // An application has to be removed here, and restored later.
  const former = JSON.stringify({
    SmsUrl: sms_url,
    SmsMethod: sms_method || "POST",
    ...(application && { SmsApplicationSid: application }),
  });
  if (!isOurs || sms_url !== address) {
    const serviceAddress = { SmsUrl: address, SmsMethod: "POST" };
    await twilio.configure(
      owned,
      application ? { ...serviceAddress, SmsApplicationSid: "" } : serviceAddress,
    );
  }
  account.write((tx) =>
    tx.run(
      "UPDATE twilio_lines SET former = coalesce(former, ?), updated_at = ? WHERE phone_number = ?",
      isOurs ? "{}" : former,
      tx.now,
      owned.phone_number,
    ),
  );
}

export async function restoreAddresses(
  account: Account,
  twilio: Twilio,
  line: Line,
  what: "calls" | "all" = "all",
): Promise<void> {
  const owned = await findOwned(twilio, line.phone_number, line.account_sid);
  if (!owned) return;
  const former = {
    ...(what === "all" && textsComeHere(account, owned) && JSON.parse(line.former ?? "{}")),
    ...(callsComeHere(line, owned) && JSON.parse(line.former_voice ?? "{}")),
  };
  if (Object.keys(former).length > 0) await twilio.configure(owned, former);
}

const IS_DISCONNECTED = `phone_number NOT IN (SELECT phone_number FROM twilio_numbers WHERE deleted_at IS NULL)`;

/** Restores the addresses of disconnected numbers, also if that has failed before. */
export async function restoreDisconnected(account: Account, twilio: Twilio): Promise<void> {
  for (const line of account.all<Line>(`SELECT * FROM twilio_lines WHERE ${IS_DISCONNECTED}`)) {
    await restoreAddresses(account, twilio, line);
    // The number may have been connected again meanwhile.
    account.write((tx) =>
      tx.run(`DELETE FROM twilio_lines WHERE id = ? AND ${IS_DISCONNECTED}`, line.id),
    );
  }
}
