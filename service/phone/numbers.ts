/** The user's phone numbers: which there are, how one comes in, and how it is let go. */
import type { TwilioNumber } from "../../domain/api/phone.ts";
import { columnList, columnsOf } from "../../domain/rows/sql.ts";
import { schedule } from "../ground/jobs/jobs.ts";
import type { OwnedNumber, Twilio } from "../ground/providers/twilio.ts";
import { refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { type Account, deletionStamp, insert, type Tx, update } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { writeUnlocked } from "../ground/store/unlocked.ts";
import { answerAnew } from "./answering/renewal.ts";
import { connectedTwilio } from "./connection.ts";
import { giveBackLetGo, keepLine, pointHere } from "./lines.ts";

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
    "problem",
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
  const number = await writeUnlocked(account, (tx) => {
    keepLine(tx, owned);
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

/**
 * Lets go of numbers. They stay in the user's Twilio account, and what is sent to them goes where it went before: at once, or
 * as soon as Twilio lets us (`looking.ts`).
 */
export async function letGo(
  service: Service,
  account: Account,
  numbers: Pick<TwilioNumber, "id" | "phone_number">[],
): Promise<void> {
  account.write((tx) => {
    const deleted_at = deletionStamp(tx);
    for (const { id } of numbers) {
      update(tx, "twilio_numbers", id, { deleted_at, is_default: 0, voice_default: 0 });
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
  try {
    const twilio = connectedTwilio(service, account);
    if (twilio) await giveBackLetGo(account, twilio);
  } catch (error) {
    console.warn("[phone] A number still points here:", (error as Error).message);
    account.write((tx) => lookAgain(tx, A_MOMENT));
  }
}

const A_MOMENT = 60_000;

/** Compares soon what should be at Twilio with what is there (`looking.ts`). */
export const lookAgain = (tx: Tx, dueAt: number | string = tx.now): void =>
  schedule(tx, { kind: "phone.look", key: "account", dueAt });

function keepDefault(tx: Tx): void {
  const [first, ...others] = numbersOf(tx);
  if (!first || [first, ...others].some(({ is_default }) => is_default)) return;
  update(tx, "twilio_numbers", first.id, { is_default: 1 });
}
