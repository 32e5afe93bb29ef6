/**
 * Where Twilio sends what comes to the user's numbers. What stood there before is remembered, and put back once a number is
 * let go. What somebody else has set since, such as another computer with Halvery, is theirs and stays.
 */
import { publicAddress } from "../ground/http/public-address.ts";
import type { OwnedNumber, Twilio } from "../ground/providers/twilio.ts";
import type { Service } from "../ground/service.ts";
import { type Account, insert, type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";

export interface Line {
  id: string;
  phone_number: string;
  sid: string;
  account_sid: string;
  /** Where its texts went before, as JSON; null while Twilio doesn't hand them to us. */
  former: string | null;
  /** The same for its calls. */
  former_voice: string | null;
  /** Where we had its calls go. */
  voice_address: string | null;
  /** When new texts to it were last asked for. */
  asked_at: string | null;
  created_at: string;
}

export function lineOf(db: Db, phoneNumber: string): Line | undefined {
  return db.get("SELECT * FROM twilio_lines WHERE phone_number = ?", phoneNumber);
}

/** By its present account and id: at Twilio, a number can move between an account and those under it. */
export function keepLine(tx: Tx, { phone_number, sid, account_sid }: OwnedNumber): void {
  const line = lineOf(tx, phone_number);
  if (!line) insert(tx, "twilio_lines", { phone_number, sid, account_sid });
  else if (line.sid !== sid || line.account_sid !== account_sid) {
    update(tx, "twilio_lines", line.id, { sid, account_sid });
  }
}

/** Undefined when it is on none of the user's accounts. */
export async function findOwned(
  twilio: Twilio,
  phoneNumber: string,
  lastPlace?: string,
): Promise<OwnedNumber | undefined> {
  const [own] = await twilio.numbers(undefined, phoneNumber);
  if (own) return own;
  const under = (await twilio.subaccounts()).map(({ sid }) => sid);
  // Where it was last comes first.
  under.sort((one, other) => Number(other === lastPlace) - Number(one === lastPlace));
  for (const sid of under) {
    const [found] = await twilio.numbers(sid, phoneNumber);
    if (found) return found;
  }
  return undefined;
}

export const incomingPath = (accountId: string) => `/twilio/${accountId}/texts`;

export const textsComeHere = ({ id }: Account, { sms_url, sms_application_sid }: OwnedNumber) =>
  sms_url.endsWith(incomingPath(id)) && !sms_application_sid;

/** An application or a trunk would go before the address. */
export const callsComeHere = (line: Line | undefined, owned: OwnedNumber): boolean =>
  owned.voice_url === line?.voice_address && !owned.voice_application_sid && !owned.trunk_sid;

/** Where strangers reach the service, Twilio hands texts over at once. Elsewhere they are asked for. */
export async function pointHere(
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
  // An application has to leave, and to come back.
  const former = JSON.stringify({
    SmsUrl: sms_url,
    SmsMethod: sms_method || "POST",
    ...(application && { SmsApplicationSid: application }),
  });
  if (!isOurs || sms_url !== address) {
    const here = { SmsUrl: address, SmsMethod: "POST" };
    await twilio.configure(owned, application ? { ...here, SmsApplicationSid: "" } : here);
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

/** What comes to it goes where it went before. */
export async function giveBack(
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

const LET_GO = `phone_number NOT IN (SELECT phone_number FROM twilio_numbers WHERE deleted_at IS NULL)`;

/** Of numbers that were let go, whatever kept it from being done before. */
export async function giveBackLetGo(account: Account, twilio: Twilio): Promise<void> {
  for (const line of account.all<Line>(`SELECT * FROM twilio_lines WHERE ${LET_GO}`)) {
    await giveBack(account, twilio, line);
    // It may have been brought in again meanwhile.
    account.write((tx) => tx.run(`DELETE FROM twilio_lines WHERE id = ? AND ${LET_GO}`, line.id));
  }
}
