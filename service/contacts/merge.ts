/** Merges contacts into one, which gets everything that belongs to the others. */
import type { ContactRecord, MergeBody } from "../../domain/api/contacts.ts";
import { CONTACT_FIELDS } from "../../domain/fields/contacts.ts";
import { keysOf } from "../../domain/fields/table.ts";
import { phoneKey, smsPhoneOf } from "../../domain/phone.ts";
import { foldText } from "../../domain/text.ts";
import { recalculateDrafts } from "../billing/drafts.ts";
import { mergeProfiles } from "../billing/setup/profiles.ts";
import { readdressGuest } from "../calendar/corrected-address.ts";
import { renameGuest } from "../calendar/titles.ts";
import { refreshSearch } from "../core/records/search.ts";
import { keepMerged } from "../core/records/undo.ts";
import { replaceUses } from "../core/records/uses.ts";
import { refuseField } from "../core/refusal.ts";
import { type Account, insert, type Tx, update } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import { writeInChunks } from "../core/store/chunks.ts";
import { replyTo, runOnce } from "../core/store/once.ts";
import { linksTo } from "../core/store/tables.ts";
import { hasOptedOutOfTexts, unsubscribe } from "../sending/do-not-contact.ts";
import { customFieldValuesOf } from "../tags/custom-values.ts";
import { createNote } from "../tasks/notes.ts";
import { contactById, contactKind, contactSearch, findContact, fullName } from "./contacts.ts";
import { moveLinks } from "./move-links.ts";

/**
 * Merges a few contacts at a time, so that nobody waits for long. If it is interrupted, calling it again merges the
 * rest.
 */
export async function mergeContacts(
  account: Account,
  { keep_id, merge_ids }: MergeBody,
): Promise<number> {
  const ids = [...new Set(merge_ids)];
  if (ids.includes(keep_id)) throw refuseField("merge_ids", "holds the contact that is to stay");
  contactById(account, keep_id);
  const others = unmerged(account, keep_id, ids).map(({ id }) => id);
  await writeInChunks(account, others, (tx, batch) => mergeBatch(tx, keep_id, batch), BATCH_SIZE);
  return ids.length;
}

const BATCH_SIZE = 20;

const mergeId = (id: string, keptId: string) => `merge ${id} into ${keptId}`;

/** Returns the contacts that aren't merged yet. Throws if one was deleted in another way. */
const unmerged = (db: Account | Tx, keptId: string, ids: string[]): ContactRecord[] =>
  ids
    .filter((id) => findContact(db, id) || !replyTo(db, mergeId(id, keptId)))
    .map((id) => contactById(db, id));

function mergeBatch(tx: Tx, keep_id: string, ids: string[]): void {
  const others = unmerged(tx, keep_id, ids);
  if (others.length === 0) return;
  const hasOptedOut = others.some(({ id }) => hasOptedOutOfTexts(tx, id));
  for (const other of others) takeOver(tx, contactById(tx, keep_id), other);
  moveLinks(
    tx,
    keep_id,
    others.map(({ id }) => id),
  );
  recalculateDrafts(tx, { contact_id: keep_id, company_id: null });
  const kept = contactById(tx, keep_id);
  for (const other of others) deleteMerged(tx, kept, other);

  refreshSearch(tx, contactSearch, [keep_id]);
  // The kept contact may have no room for the number that opted out, so the contact itself opts out.
  if (hasOptedOut && !hasOptedOutOfTexts(tx, keep_id)) unsubscribe(tx, keep_id, "sms");
  recordChange(tx, {
    entity: "contact",
    id: keep_id,
    action: "merged",
    metadata: { ...contactKind.describe({ ...kept }), merged: others.map(fullName) },
    event: "contact.updated",
    payload: { ...kept },
  });
}

/** Takes over the details, and whatever a contact has only once. */
function takeOver(tx: Tx, keptRow: ContactRecord, otherRow: ContactRecord): void {
  const [kept, other] = [withoutDefaults(tx, keptRow), withoutDefaults(tx, otherRow)];
  const { filled, noteLines } = fillBlanks(kept, other);
  noteLines.push(...differingLinks(tx, kept, other), ...mergeProfiles(tx, kept.id, other.id));
  if (noteLines.length > 0) {
    createNote(tx, {
      contact_id: kept.id,
      body: `Merged from ${fullName(other) || "a contact"}:\n${noteLines.join("\n")}`,
    });
  }
  keepSecondPhoto(tx, kept.id, other);
  moveUniqueRows(tx, kept.id, other.id);
  keepMerged(tx, kept.id, other.id);
  update(tx, "contacts", kept.id, { ...filled });
  readdressGuest(tx, keptRow, contactById(tx, kept.id));
}

function deleteMerged(tx: Tx, kept: ContactRecord, other: ContactRecord): void {
  replaceUses(tx, "contacts", other.id, kept.id);
  renameGuest(tx, kept.id, fullName(other), fullName(kept));
  tx.run("DELETE FROM contacts WHERE id = ?", other.id);
  runOnce(tx, mergeId(other.id, kept.id), () => ({}));
  recordChange(tx, {
    entity: "contact",
    id: other.id,
    action: "deleted",
    logged: false,
    event: "contact.deleted",
    payload: { ...contactKind.describe({ ...other }), merged_into: kept.id },
  });
}

/**
 * Empties what the other contact may fill: the default status, which nobody has chosen, and a deleted status or
 * company.
 */
function withoutDefaults(tx: Tx, contact: ContactRecord): ContactRecord {
  const { status_id, company_id } = contact;
  const living = (table: string, id: string | null, more = "") =>
    tx.get<{ id: string }>(
      `SELECT id FROM ${table} WHERE id = ? AND deleted_at IS NULL ${more}`,
      id,
    )?.id ?? null;
  return {
    ...contact,
    status_id: living("contact_statuses", status_id, "AND is_default = 0"),
    company_id: living("companies", company_id),
  };
}

const PHONES = ["phone", "phone_secondary"] as const;
const FIELDS = keysOf(CONTACT_FIELDS);
const FILLED_FIELDS = FIELDS.filter((name) => CONTACT_FIELDS[name].merge !== "own");
const NOTED_FIELDS = FIELDS.filter((name) => CONTACT_FIELDS[name].merge === "noted");

/** Returns the fields that the kept contact takes over, and lines for a note about details that have no room. */
function fillBlanks(
  kept: ContactRecord,
  other: ContactRecord,
): { filled: Partial<ContactRecord>; noteLines: string[] } {
  const filled: ReturnType<typeof fillBlanks>["filled"] = {};
  if (!isNamed(kept) && isNamed(other)) filled.first_name = other.first_name;
  const taken = FILLED_FIELDS.filter((name) => !kept[name] && other[name]);
  Object.assign(filled, Object.fromEntries(taken.map((name) => [name, other[name]])));
  if ((other.last_contacted_at ?? "") > (kept.last_contacted_at ?? "")) {
    filled.last_contacted_at = other.last_contacted_at;
  }

  const noteLines: string[] = [];
  for (const name of PHONES) {
    const number = other[name];
    const numbers = PHONES.map((phone) => filled[phone] ?? kept[phone]);
    if (!number || numbers.some((phone) => phone && phoneKey(phone) === phoneKey(number))) continue;
    const free = PHONES[numbers.findIndex((phone) => !phone)];
    if (free) filled[free] = number;
    else noteLines.push(`Phone: ${number}`);
  }
  const texted = smsPhoneOf(kept) ?? smsPhoneOf(other);
  const merged = { ...kept, ...filled };
  if (texted && smsPhoneOf(merged) !== texted) {
    filled.primary_phone = PHONES.find((name) => merged[name] === texted);
  }
  for (const name of NOTED_FIELDS) {
    const [own, others] = [kept[name], other[name]];
    if (own && others && foldText(own) !== foldText(others)) {
      noteLines.push(`${CONTACT_FIELDS[name].title}: ${others}`);
    }
  }
  return { filled, noteLines };
}

/**
 * Returns false if an import found no name, so that the contact is called by a number or the beginning of the email
 * address.
 */
export function isNamed({ first_name, last_name, email }: ContactRecord): boolean {
  const isStandIn = !/\p{L}/u.test(first_name) || email?.startsWith(`${first_name}@`);
  return Boolean(last_name) || !isStandIn;
}

/** Returns such lines for a different company, status or value of a custom field. */
function differingLinks(tx: Tx, kept: ContactRecord, other: ContactRecord): string[] {
  const named = (table: string, column: "company_id" | "status_id") =>
    tx.get<{ name: string }>(
      `SELECT name FROM ${table} WHERE id = ? AND id <> ?`,
      other[column],
      kept[column],
    );
  const company = named("companies", "company_id");
  const status = named("contact_statuses", "status_id");
  const own = new Map(customFieldValuesOf(tx, kept.id).map(({ name, value }) => [name, value]));
  const values = customFieldValuesOf(tx, other.id).filter(
    ({ name, value }) => own.has(name) && own.get(name) !== value,
  );
  return [
    ...(company ? [`Company: ${company.name}`] : []),
    ...(status ? [`Status: ${status.name}`] : []),
    ...values.map(({ name, value }) => `${name}: ${value}`),
  ];
}

/** A contact shows only one photo, so the other one becomes a file. */
function keepSecondPhoto(tx: Tx, keptId: string, other: ContactRecord): void {
  const photo = tx.get<{ content_type: string; size_bytes: number; file: string }>(
    `SELECT content_type, size_bytes, file FROM contact_photos
     WHERE contact_id = ? AND deleted_at IS NULL
       AND EXISTS (SELECT 1 FROM contact_photos WHERE contact_id = ? AND deleted_at IS NULL)`,
    other.id,
    keptId,
  );
  if (!photo) return;
  const ending = photo.content_type.replace("image/", "");
  const name = `Photo of ${fullName(other) || "a merged contact"}.${ending}`;
  insert(tx, "record_files", { ...photo, entity_type: "contact", entity_id: keptId, name });
}

/**
 * Moves rows that a contact has only once, such as the link to a tag. Where both have one, the kept contact's own
 * stays.
 */
function moveUniqueRows(tx: Tx, keptId: string, otherId: string): void {
  tx.run("DELETE FROM custom_field_values WHERE entity_id = ? AND value IS NULL", keptId);
  const hasPrimary = tx.get(
    "SELECT id FROM contact_addresses WHERE contact_id = ? AND is_primary = 1 AND deleted_at IS NULL",
    keptId,
  );
  if (hasPrimary) {
    tx.run("UPDATE contact_addresses SET is_primary = 0 WHERE contact_id = ?", otherId);
  }
  for (const { table, column, once } of linksTo(tx.tables, "contacts")) {
    if (!once) continue;
    const equal = once.map((name) => `AND own.${name} IS ${table}.${name}`).join(" ");
    tx.run(
      `DELETE FROM ${table} WHERE ${column} = ? AND EXISTS (
         SELECT 1 FROM ${table} own WHERE own.${column} = ? ${equal}
           AND (own.deleted_at IS NULL OR own.deleted_at = ${table}.deleted_at))`,
      otherId,
      keptId,
    );
    tx.run(`UPDATE ${table} SET ${column} = ? WHERE ${column} = ?`, keptId, otherId);
  }
}
