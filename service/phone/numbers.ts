/** The user's phone numbers, and how they are connected and disconnected. */
import type { TwilioNumber } from "../../domain/api/phone.ts";
import { columnList, columnsOf } from "../../domain/rows/sql.ts";
import { schedule } from "../core/jobs/jobs.ts";
import type { OwnedNumber, Twilio } from "../core/providers/twilio.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import {
  type Account,
  deletionStamp,
  insert,
  restamp,
  type Tx,
  update,
} from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { updateAnsweringSoon } from "./answering/scheduling.ts";
import { connectedTwilio } from "./connection.ts";
import { restoreDisconnected, routeTextsHere, storeLine } from "./lines.ts";

export const NO_NUMBER = "No phone number yet. Add one in Settings → Phone numbers.";

/**
 * Shared by the queries for connected and for disconnected numbers. `deleted_at` isn't among them:
 * only the latter query adds it.
 */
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
  // Disconnected numbers keep their rows and are told apart by `deleted_at` alone. Equal positions
  // are settled by age and then id, so the order doesn't change between calls.
  return db.all(
    `SELECT ${COLUMNS} FROM twilio_numbers WHERE deleted_at IS NULL ORDER BY position, created_at, id`,
  );
}

/**
 * Searches the connected numbers only, so the id of a disconnected one is refused like an unknown
 * one.
 */
export function numberById(db: Db, id: string): TwilioNumber {
  const found = numbersOf(db).find((number) => number.id === id);
  if (!found) throw refuse("NOT_FOUND", "This number is no longer there.");
  return found;
}

/**
 * The first wish that is a connected number wins, in the order given. Wishes that are null or no
 * longer connected are passed over: with null, a disconnected id and "b", the result is "b". Then
 * comes the default, then the first number. Without any number, the result is undefined.
 */
export function senderFor(db: Db, ...wishes: (string | null | undefined)[]) {
  const numbers = numbersOf(db);
  const wished = wishes.map((id) => numbers.find((number) => number.id === id)).find(Boolean);
  return wished ?? numbers.find(({ is_default }) => is_default) ?? numbers[0];
}

/**
 * Finds nothing if the number is free or belongs to this very account.
 */
export function otherOwner({ directory }: Service, { id }: Account, phoneNumber: string) {
  return directory.get<{ email: string }>(
    `SELECT i.email FROM phone_numbers p JOIN identities i ON i.id = p.user_id
     WHERE p.phone_number = ? AND p.user_id <> ?`,
    phoneNumber,
    id,
  );
}

/**
 * Connects a number of the user's Twilio account. If it is connected already, returns it. If it was connected before, it
 * gets its settings back, such as its greeting. `name` is its label if the user has given it none.
 */
export async function connectNumber(
  service: Service,
  account: Account,
  twilio: Twilio,
  owned: OwnedNumber,
  { label, name }: { label?: string | null; name?: string | null } = {},
): Promise<TwilioNumber> {
  const { phone_number } = owned;
  // The update changes nothing in the row, but counts as a change if the number is this account's
  // already, so claiming it twice succeeds. If another account has it, the condition fails, no row
  // is touched and `claimed` is falsy.
  const claimed = service.directory.run(
    `INSERT INTO phone_numbers (phone_number, user_id) VALUES (?, ?)
     ON CONFLICT (phone_number) DO UPDATE SET user_id = user_id WHERE user_id = excluded.user_id`,
    phone_number,
    account.id,
  );
  if (!claimed) {
    throw refuse("CONFLICT", `${phone_number} is in use by another Halvery account.`);
  }
  // The line is stored and the answering updated even if the number is connected already. All else
  // in here is for numbers that are new or come back.
  const number = await writeWhenFree(account, (tx) => {
    storeLine(tx, owned);
    updateAnsweringSoon(tx);
    const numbers = numbersOf(tx);
    const same = numbers.find((number) => number.phone_number === phone_number);
    if (same) return same;
    const former = disconnectedNumber(tx, phone_number);
    // A label given now beats the former one, which beats `name`. A new number goes to the end:
    // after positions 1 and 4 it gets 5, and the very first gets 1. It becomes the default only if
    // no connected number is.
    const fields = {
      label: label ?? former?.label ?? name ?? null,
      position: former?.position ?? Math.max(0, ...numbers.map(({ position }) => position)) + 1,
      is_default: numbers.some(({ is_default }) => is_default) ? 0 : 1,
    };
    if (!former) return numberById(tx, insert(tx, "twilio_numbers", { phone_number, ...fields }));
    // Another number may have become the default for calls in the meantime. Then it stays so.
    const voice_default = numbers.some(({ voice_default }) => voice_default)
      ? 0
      : former.voice_default;
    // The old row is revived rather than a new one inserted, so its id and whatever `fields`
    // doesn't name, such as the greeting, come back with it. A problem noted before the
    // disconnection no longer counts.
    restamp(tx, "twilio_numbers", "id", [former.id], { from: former.deleted_at, to: null });
    update(tx, "twilio_numbers", former.id, { ...fields, voice_default, problem: null });
    return numberById(tx, former.id);
  });
  // The id is known only after the write above. The directory isn't part of that transaction, so
  // this is a step of its own.
  service.directory.run(
    "UPDATE phone_numbers SET number_id = ? WHERE phone_number = ?",
    number.id,
    phone_number,
  );
  // The number is connected all the same. Until this succeeds, its texts are fetched.
  await routeTextsHere(service, account, twilio, owned).catch((error) =>
    console.warn(`[phone] ${phone_number} doesn't point here yet:`, error.message),
  );
  return number;
}

/** The number as it was when the user disconnected it. */
export const disconnectedNumber = (db: Db, phoneNumber: string) =>
  db.get<TwilioNumber & { deleted_at: string }>(
    `SELECT ${COLUMNS}, deleted_at FROM twilio_numbers WHERE phone_number = ? AND deleted_at IS NOT NULL
     ORDER BY deleted_at DESC LIMIT 1`,
    phoneNumber,
  );

/**
 * The numbers stay in the user's Twilio account, and get their former addresses back, at once or as soon as Twilio can
 * be reached (`sync-twilio.ts`).
 */
export async function disconnectNumbers(
  service: Service,
  account: Account,
  numbers: Pick<TwilioNumber, "id" | "phone_number">[],
): Promise<void> {
  account.write((tx) => {
    const deleted_at = deletionStamp(tx);
    // If no number is left, they stay the default until they come back.
    const isAnyLeft = numbersOf(tx).length > numbers.length;
    // With one of three numbers going, 3 > 1 and both flags are cleared. With two of two going,
    // this is false, which spreads to nothing, and the flags stay as they are.
    const noDefault = isAnyLeft && { is_default: 0, voice_default: 0 };
    for (const { id } of numbers) update(tx, "twilio_numbers", id, { deleted_at, ...noDefault });
    ensureDefault(tx);
  });
  // Frees the numbers for other accounts. The condition on `user_id` leaves another account's
  // claim alone.
  for (const { phone_number } of numbers) {
    service.directory.run(
      "DELETE FROM phone_numbers WHERE phone_number = ? AND user_id = ?",
      phone_number,
      account.id,
    );
  }
  // The numbers are gone for the user by now, so a failure at Twilio is logged and tried again,
  // not thrown. Without a connection to Twilio, nothing is tried.
  try {
    const twilio = connectedTwilio(service, account);
    if (twilio) await restoreDisconnected(account, twilio);
  } catch (error) {
    console.warn("[phone] A number still points here:", (error as Error).message);
    account.write((tx) => syncSoon(tx, RETRY_MS));
  }
}

const RETRY_MS = 60_000;

/**
 * Without a time, the look is due at once.
 */
export const syncSoon = (tx: Tx, dueAt: number | string = tx.now): void =>
  schedule(tx, { kind: "phone.look", key: "account", dueAt });

/**
 * Picks the first number in the user's order, and only if none is the default. Does nothing if no
 * number is left.
 */
function ensureDefault(tx: Tx): void {
  const [first, ...others] = numbersOf(tx);
  if (!first || [first, ...others].some(({ is_default }) => is_default)) return;
  update(tx, "twilio_numbers", first.id, { is_default: 1 });
}
