/**
 * Stores who wants no texts: numbers on the do-not-text list, and contacts who unsubscribed from the user's campaigns.
 * Everything that sends checks both.
 */
import { z } from "zod";
import type { OptOutsAddedReply, OptOutsReply, SmsOptOut } from "../../domain/api/texts.ts";
import { phoneKey } from "../../domain/phone.ts";
import { lastTenDigits } from "../../domain/rows/sql.ts";
import type { App } from "../core/area.ts";
import { readBody, text } from "../core/http/read.ts";
import { permanentRows } from "../core/records/undo.ts";
import { typedPhone } from "../core/settings/country.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import { mapWithPauses, writeInChunks } from "../core/store/chunks.ts";
import type { Db } from "../core/store/sqlite.ts";
import { STOPPED, UNSUBSCRIBED } from "../sending/do-not-contact.ts";
import { keywordIn } from "./keywords.ts";
import { contactByPhone, WAITING } from "./texts.ts";

/**
 * The numbers stay as typed here. The POST handler reads them one by one, so an unreadable number
 * is reported back instead of failing the whole request.
 */
const additions = z.object({
  phones: z.array(text(200)).max(10_000, "holds more than 10,000 numbers"),
  source: text(50).default("manual"),
});

export function optOutRoutes(app: App): void {
  app.get("/sms-optouts", async (c) =>
    c.json({ optouts: await optOuts(c.var.account) } satisfies OptOutsReply),
  );

  app.post("/sms-optouts", async (c) => {
    const { phones, source } = await readBody(c, additions);
    const { account } = c.var;
    const read = await mapWithPauses(phones, (phone) => typedPhone(account, phone));
    const invalid = phones.filter((_, index) => !read[index]);
    // Duplicates count once: five entries with one unreadable and two alike give "3 numbers
    // recorded. 1 could not be read." Numbers already on the list are counted too.
    const numbers = new Set(read.filter(Boolean));
    await writeInChunks(account, [...numbers], (tx, batch) => optOut(tx, batch, source));
    const recorded =
      numbers.size === 1 ? "1 number recorded." : `${numbers.size} numbers recorded.`;
    const faulty = invalid.length > 0 ? ` ${invalid.length} could not be read.` : "";
    return c.json({ invalid, message: recorded + faulty } satisfies OptOutsAddedReply);
  });

  app.delete("/sms-optouts/:phone", (c) => {
    c.var.account.write((tx) => optIn(tx, c.req.param("phone"), "manual"));
    return c.json({ ok: true });
  });
}

/** Does what a text asks for, unless the same person wrote otherwise later. Texts may arrive out of order. */
export function applyKeyword(tx: Tx, from: string, body: string, sentAt: string): void {
  const wish = keywordIn(body);
  if (!wish) return;
  // receiveText stores the text before it calls this, so the strict comparison keeps the text from
  // finding itself. If a STOP from 10:00 arrives after a START from 10:05, the STOP is dropped. A
  // later "Thanks" changes nothing.
  const later = tx.all<{ body: string }>(
    "SELECT body FROM sms_messages WHERE from_number = ? AND direction = 'inbound' AND sent_at > ?",
    from,
    sentAt,
  );
  if (later.some((text) => keywordIn(text.body))) return;
  if (wish === "stop") {
    optOut(tx, [from], "stop_keyword");
    return;
  }
  optIn(tx, from, "start_keyword");
}

/**
 * Lists the numbers, and cancels texts that wait for them. A STOP is stored also for a number that the user has listed.
 */
export function optOut(tx: Tx, phones: readonly string[], source: string): void {
  // For a STOP, only earlier STOP entries count as listed. A number with a manual entry gets a
  // second row, so undoing the manual one through removeOptOuts leaves the STOP in force.
  const entries = entriesOf(tx, phones).filter(
    (entry) => source !== "stop_keyword" || entry.source === source,
  );
  const listedKeys = new Set(
    permanentRows(tx, "comm_optout_contacts", entries).map(({ key }) => key),
  );
  for (const phone_number of phones) {
    if (listedKeys.has(phoneKey(phone_number))) continue;
    // Two spellings of one number in the same call share a key, so only the first gets a row.
    listedKeys.add(phoneKey(phone_number));
    insert(tx, "comm_optout_contacts", { phone_number, source });
    logForContact(tx, phone_number, "sms_opted_out", source);
  }
  // An import may be undone, so it cancels no texts. Each text is checked again before it is sent.
  if (tx.batch) return;
  // Holds every number passed in, not just the new entries, so texts waiting for a number that was
  // already listed are canceled too.
  const optedOut = new Set(phones.map(phoneKey));
  // With INDEXED BY, SQLite reports an error if it can't use this index, so WAITING and the index
  // have to change together.
  const waiting = tx.all<{ id: string; to_number: string }>(
    `SELECT id, to_number FROM sms_messages INDEXED BY sms_messages_waiting
     WHERE ${WAITING} AND deleted_at IS NULL`,
  );
  for (const { id, to_number } of waiting) {
    if (!optedOut.has(phoneKey(to_number))) continue;
    update(tx, "sms_messages", id, { status: "canceled", error_message: STOPPED });
  }
}

export function removeOptOuts(tx: Tx, ids: string[]): void {
  const removed = tx.all<{ phone_number: string }>(
    `DELETE FROM comm_optout_contacts WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL
     RETURNING phone_number`,
    JSON.stringify(ids),
  );
  const phones = removed.map(({ phone_number }) => phone_number);
  // Read after the deletion, so it finds only entries that remain. A number that still has one
  // isn't logged as opted in.
  const stillListed = new Set(entriesOf(tx, phones).map(({ key }) => key));
  for (const phone_number of phones) {
    if (!stillListed.has(phoneKey(phone_number)))
      logForContact(tx, phone_number, "sms_opted_in", "undone");
  }
}

/** START only takes back a STOP. A number that the user has listed stays on the list. */
function optIn(tx: Tx, phone: string, source: "manual" | "start_keyword"): void {
  const key = phoneKey(phone);
  const rows = listEntries(tx).filter(({ phone_number }) => phoneKey(phone_number) === key);
  const isByUser = source === "manual";
  const removed = rows.filter((row) => isByUser || row.source === "stop_keyword");
  // START without an earlier STOP ends here and leaves campaign unsubscribes alone. A manual
  // removal goes on, because the number may have such an unsubscribe but no entry on the list.
  if (removed.length === 0 && !isByUser) return;
  for (const { id } of removed) tx.run("DELETE FROM comm_optout_contacts WHERE id = ?", id);
  // Only START can leave rows behind. With one manual and one STOP entry, it deletes the STOP and
  // returns here, because the number is still listed.
  if (removed.length < rows.length) return;
  const unsubscribed = tx.run(
    `DELETE FROM campaign_unsubscribes WHERE channel = 'sms' AND contact_id IN (
       SELECT id FROM contacts WHERE substr(phone_digits, -10) = ?1 OR substr(phone_secondary_digits, -10) = ?1)`,
    key,
  );
  if (removed.length + unsubscribed > 0) logForContact(tx, phone, "sms_opted_in", source);
}

/**
 * Changes are recorded on a contact, so a number without one is listed or removed with no record
 * here.
 */
function logForContact(tx: Tx, phone: string, action: string, source: string): void {
  const contact = contactByPhone(tx, phone);
  if (contact)
    recordChange(tx, { entity: "contact", id: contact.id, action, metadata: { phone, source } });
}

/**
 * One JSON parameter carries all the numbers, and an empty list finds nothing. A number may have
 * several rows.
 */
function entriesOf(db: Db, phones: readonly string[]) {
  const end = lastTenDigits("phone_number");
  return db.all<{ id: string; source: string; key: string }>(
    `SELECT id, source, ${end} AS key FROM comm_optout_contacts
     WHERE deleted_at IS NULL AND ${end} IN (SELECT value FROM json_each(?))`,
    JSON.stringify(phones.map(phoneKey)),
  );
}

/**
 * optOuts keeps the first row of each number, so this order makes it the newest entry.
 */
function listEntries(db: Db) {
  return db.all<{ id: string; phone_number: string; source: string; created_at: string }>(
    `SELECT id, phone_number, source, created_at FROM comm_optout_contacts
     WHERE deleted_at IS NULL ORDER BY created_at DESC, id DESC`,
  );
}

async function optOuts(db: Db): Promise<SmsOptOut[]> {
  const unsubscribed = db.all<{ phone_number: string; created_at: string }>(
    `SELECT p.value AS phone_number, u.created_at ${UNSUBSCRIBED}`,
  );
  const seen = new Set<string>();
  // List entries come first and win over unsubscribes with the same key, so a number in both shows
  // its list source and date.
  const rows = [
    ...listEntries(db),
    ...unsubscribed.map((row) => ({ ...row, source: "unsubscribed" })),
  ];
  const unique = rows.filter(({ phone_number }) => {
    const key = phoneKey(phone_number);
    // add returns the set, which is truthy, so the first row of a key passes and later ones don't.
    return !seen.has(key) && seen.add(key);
  });
  return mapWithPauses(unique, ({ phone_number, source, created_at }) => {
    const contact = contactByPhone(db, phone_number);
    return {
      phone_number,
      contact_id: contact?.id ?? null,
      contact_name: contact?.name || null,
      opted_out_at: created_at,
      source,
    };
  });
}
