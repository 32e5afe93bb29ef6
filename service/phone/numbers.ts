/** The user's phone numbers: which there are, and where Twilio hands over what is sent to them. */
import type { TwilioNumber } from "../../domain/api/phone.ts";
import { columnList, columnsOf } from "../../domain/rows/sql.ts";
import { publicAddress } from "../ground/http/public-address.ts";
import type { OwnedNumber, Twilio } from "../ground/providers/twilio.ts";
import { refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { type Account, deletionStamp, insert, type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { answerAnew } from "./answering/renewal.ts";

export interface Line {
  phone_number: string;
  sid: string;
  account_sid: string;
  /** Where its texts went before, as JSON; null while Twilio doesn't hand them to us. */
  former: string | null;
  /** The same for its calls. */
  former_voice: string | null;
  /** When new texts to it were last asked for. */
  asked_at: string | null;
  created_at: string;
}

export const NO_NUMBER = "No phone number yet. Add one in Settings → Phone numbers.";

const COLUMNS = columnList<TwilioNumber>(
  columnsOf("twilio_numbers", [
    "id",
    "user_id",
    "phone_number",
    "label",
    "is_default",
    "position",
    "voice_enabled",
    "voice_default",
    "ilvy_answers_inbound",
    "voicemail_greeting_text",
    "voicemail_greeting_url",
    "frontdesk_managed",
    "created_at",
    "updated_at",
  ]),
);

/** In the user's order. */
export function numbersOf(db: Db): TwilioNumber[] {
  return db.all(
    `SELECT ${COLUMNS} FROM twilio_numbers WHERE deleted_at IS NULL ORDER BY position, created_at, id`,
  );
}

export function numberById(db: Db, id: string): TwilioNumber {
  const found = numbersOf(db).find((number) => number.id === id);
  if (!found) throw refuse("NOT_FOUND", "This number is no longer there.");
  return found;
}

/** The first of the wishes that is still there, else the default number, else the first; undefined when there is none. */
export function senderFor(db: Db, ...wishes: (string | null | undefined)[]) {
  const numbers = numbersOf(db);
  const wished = wishes.map((id) => numbers.find((number) => number.id === id)).find(Boolean);
  return wished ?? numbers.find(({ is_default }) => is_default) ?? numbers[0];
}

export function lineOf(db: Db, phoneNumber: string): Line | undefined {
  return db.get("SELECT * FROM twilio_lines WHERE phone_number = ?", phoneNumber);
}

/** Another account of this service that uses the number. */
export function otherOwner({ directory }: Service, { id }: Account, phoneNumber: string) {
  return directory.get<{ email: string }>(
    `SELECT i.email FROM phone_numbers p JOIN identities i ON i.id = p.user_id
     WHERE p.phone_number = ? AND p.user_id <> ?`,
    phoneNumber,
    id,
  );
}

/** Brings a number of the user's Twilio account in, or answers the one that is there already. */
export async function takeNumber(
  service: Service,
  account: Account,
  twilio: Twilio,
  owned: OwnedNumber,
  label: string | null = null,
): Promise<TwilioNumber> {
  const { phone_number } = owned;
  const claimed = service.directory.run(
    `INSERT INTO phone_numbers (phone_number, user_id) VALUES (?, ?)
     ON CONFLICT (phone_number) DO UPDATE SET user_id = user_id WHERE user_id = excluded.user_id`,
    phone_number,
    account.id,
  );
  if (!claimed) {
    throw refuse("CONFLICT", `${phone_number} is in use by another Halvery account.`);
  }
  const number = account.write((tx) => {
    tx.run(
      `INSERT INTO twilio_lines (id, user_id, phone_number, sid, account_sid, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (phone_number) DO UPDATE SET sid = excluded.sid, account_sid = excluded.account_sid`,
      owned.sid,
      tx.userId,
      phone_number,
      owned.sid,
      owned.account_sid,
      tx.now,
      tx.now,
    );
    answerAnew(tx);
    const known = numbersOf(tx);
    const same = known.find((one) => one.phone_number === phone_number);
    if (same) return same;
    const id = insert(tx, "twilio_numbers", {
      phone_number,
      label,
      position: Math.max(0, ...known.map(({ position }) => position)) + 1,
      is_default: known.some(({ is_default }) => is_default) ? 0 : 1,
    });
    return numberById(tx, id);
  });
  service.directory.run(
    "UPDATE phone_numbers SET number_id = ? WHERE phone_number = ?",
    number.id,
    phone_number,
  );
  // The number is in all the same: until this succeeds, its texts are asked for.
  await pointHere(service, account, twilio, owned).catch((error) =>
    console.warn(`[phone] ${phone_number} doesn't point here yet:`, error.message),
  );
  return number;
}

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
  // An application goes before the address, so it has to leave, and to come back.
  const former = JSON.stringify({
    SmsUrl: sms_url,
    SmsMethod: sms_method || "POST",
    ...(application && { SmsApplicationSid: application }),
  });
  const isOurs = sms_url === address && !application;
  if (!isOurs) {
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

export const incomingPath = (accountId: string) => `/twilio/${accountId}/texts`;

/**
 * Lets go of a number. It stays in the user's Twilio account, and what is sent to it goes where it went before, as far
 * as Twilio can be reached.
 */
export async function letGo(
  service: Service,
  account: Account,
  twilio: Twilio | null,
  numbers: Pick<TwilioNumber, "id" | "phone_number">[],
): Promise<void> {
  for (const { phone_number } of numbers) {
    const line = lineOf(account, phone_number);
    const former = {
      ...JSON.parse(line?.former ?? "{}"),
      ...JSON.parse(line?.former_voice ?? "{}"),
    };
    if (!line || !twilio || Object.keys(former).length === 0) continue;
    await twilio
      .configure(line, former)
      .catch((error) => console.warn(`[phone] ${phone_number} still points here:`, error.message));
  }
  account.write((tx) => {
    const deleted_at = deletionStamp(tx);
    for (const { id, phone_number } of numbers) {
      update(tx, "twilio_numbers", id, { deleted_at, is_default: 0, voice_default: 0 });
      tx.run("DELETE FROM twilio_lines WHERE phone_number = ?", phone_number);
    }
    keepDefault(tx);
  });
  for (const { phone_number } of numbers) {
    service.directory.run(
      "DELETE FROM phone_numbers WHERE phone_number = ? AND user_id = ?",
      phone_number,
      account.id,
    );
  }
}

function keepDefault(tx: Tx): void {
  const [first, ...others] = numbersOf(tx);
  if (!first || [first, ...others].some(({ is_default }) => is_default)) return;
  update(tx, "twilio_numbers", first.id, { is_default: 1 });
}
