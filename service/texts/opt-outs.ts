/**
 * Who wants no texts: numbers on the do-not-text list, and contacts who left it to the user's campaigns. One check holds
 * for everything that sends.
 */
import { z } from "zod";
import type { OptOutsAddedReply, OptOutsReply, SmsOptOut } from "../../domain/api/texts.ts";
import { phoneKey } from "../../domain/phone.ts";
import { phoneEnd } from "../../domain/rows/sql.ts";
import { foldText } from "../../domain/text.ts";
import type { App } from "../ground/area.ts";
import { readBody, text } from "../ground/http/read.ts";
import { reliable } from "../ground/records/batches.ts";
import { typedPhone } from "../ground/settings/country.ts";
import { insert, type Tx, update } from "../ground/store/account.ts";
import { change } from "../ground/store/change.ts";
import { inParts, lookThrough } from "../ground/store/parts.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { STOPPED, UNSUBSCRIBED } from "../sending/unwanted.ts";
import { contactByPhone, WAITING } from "./texts.ts";

/** Carriers know these, too. With other words, as in "Quit now", they may mean an appointment or answer a question. */
const ALONE = ["cancel", "end", "quit", "revoke"];
const STOPS = /^((stop|stopall|unsubscribe|opt ?out)( |$))+$/;
/** The same in other words. "Remove it" may answer a question. */
const OFF_THE_LIST =
  /\b(remove (me|my number)|take (me|my number)(?= off (the|this|your) list))\b/g;
/** Words that change nothing beside a STOP. */
const POLITE =
  /\b(please|pls|plz|thanks|thank you|now|ok|all|it|me|this|quit|my number|((from|off) )?(the|this|your) list|(texting|messaging|sending|contacting)|(the |your |these |any )?(more )?(texts?|messages?))\b/g;
const STARTS = ["start", "unstop"];

/** What a text asks for that says nothing else. */
function keywordIn(body: string): "stop" | "start" | undefined {
  const words = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, " ").trim();
  const said = words(foldText(body));
  if (STARTS.includes(said)) return "start";
  const wish = words(said.replace(OFF_THE_LIST, "unsubscribe").replace(POLITE, ""));
  const isStop = ALONE.includes(said) || STOPS.test(wish);
  return isStop && said.length < LONGEST_STOP ? "stop" : undefined;
}

const LONGEST_STOP = 100;

/** Nobody waits for an answer to it. Who writes "Cancel" may mean their appointment. */
export const isKeyword = (body: string): boolean =>
  keywordIn(body) !== undefined && !/cancel/i.test(body);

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
    const read = await lookThrough(phones, (phone) => typedPhone(account, phone));
    const invalid = phones.filter((_, index) => !read[index]);
    const numbers = new Set(read.filter(Boolean));
    await inParts(account, [...numbers], (tx, some) => optOut(tx, some, source));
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

/** Does at once what a text asks for that came in, unless they have said otherwise since: some are told late. */
export function heedKeyword(tx: Tx, from: string, body: string, sentAt: string): void {
  const wish = keywordIn(body);
  if (!wish) return;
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
 * Texts that still wait for these numbers go nowhere any more. Whoever says STOP is noted also where the user had listed
 * them before.
 */
export function optOut(tx: Tx, phones: readonly string[], source: string): void {
  const there = entriesOf(tx, phones).filter(
    (entry) => source !== "stop_keyword" || entry.source === source,
  );
  const known = new Set(reliable(tx, "comm_optout_contacts", there).map(({ key }) => key));
  for (const phone_number of phones) {
    if (known.has(phoneKey(phone_number))) continue;
    known.add(phoneKey(phone_number));
    insert(tx, "comm_optout_contacts", { phone_number, source });
    tellContact(tx, phone_number, "sms_opted_out", source);
  }
  // Before they leave, waiting texts ask for this list. Until then an import can be taken back.
  if (tx.batch) return;
  const stopped = new Set(phones.map(phoneKey));
  const waiting = tx.all<{ id: string; to_number: string }>(
    `SELECT id, to_number FROM sms_messages INDEXED BY sms_messages_waiting
     WHERE ${WAITING} AND deleted_at IS NULL`,
  );
  for (const { id, to_number } of waiting) {
    if (!stopped.has(phoneKey(to_number))) continue;
    update(tx, "sms_messages", id, { status: "canceled", error_message: STOPPED });
  }
}

/** Takes back what an import has listed. */
export function unlist(tx: Tx, ids: string[]): void {
  const gone = tx.all<{ phone_number: string }>(
    `DELETE FROM comm_optout_contacts WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL
     RETURNING phone_number`,
    JSON.stringify(ids),
  );
  const phones = gone.map(({ phone_number }) => phone_number);
  const still = new Set(entriesOf(tx, phones).map(({ key }) => key));
  for (const phone_number of phones) {
    if (!still.has(phoneKey(phone_number))) tellContact(tx, phone_number, "sms_opted_in", "undone");
  }
}

/** Whoever writes START takes back their STOP. If the user has listed them, too, they stay on the list. */
function optIn(tx: Tx, phone: string, source: "manual" | "start_keyword"): void {
  const key = phoneKey(phone);
  const rows = listed(tx).filter(({ phone_number }) => phoneKey(phone_number) === key);
  const isByUser = source === "manual";
  const gone = rows.filter((row) => isByUser || row.source === "stop_keyword");
  if (gone.length === 0 && !isByUser) return;
  for (const { id } of gone) tx.run("DELETE FROM comm_optout_contacts WHERE id = ?", id);
  if (gone.length < rows.length) return;
  const unsubscribed = tx.run(
    `DELETE FROM campaign_unsubscribes WHERE channel = 'sms' AND contact_id IN (
       SELECT id FROM contacts WHERE substr(phone_digits, -10) = ?1 OR substr(phone_secondary_digits, -10) = ?1)`,
    key,
  );
  if (gone.length + unsubscribed > 0) tellContact(tx, phone, "sms_opted_in", source);
}

function tellContact(tx: Tx, phone: string, action: string, source: string): void {
  const contact = contactByPhone(tx, phone);
  if (contact)
    change(tx, { entity: "contact", id: contact.id, action, metadata: { phone, source } });
}

/** Finds the entries of the list that have one of these numbers, by an index. */
function entriesOf(db: Db, phones: readonly string[]) {
  const end = phoneEnd("phone_number");
  return db.all<{ id: string; source: string; key: string }>(
    `SELECT id, source, ${end} AS key FROM comm_optout_contacts
     WHERE deleted_at IS NULL AND ${end} IN (SELECT value FROM json_each(?))`,
    JSON.stringify(phones.map(phoneKey)),
  );
}

function listed(db: Db) {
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
  const rows = [...listed(db), ...unsubscribed.map((row) => ({ ...row, source: "unsubscribed" }))];
  const each = rows.filter(({ phone_number }) => {
    const key = phoneKey(phone_number);
    return !seen.has(key) && seen.add(key);
  });
  return lookThrough(each, ({ phone_number, source, created_at }) => {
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
