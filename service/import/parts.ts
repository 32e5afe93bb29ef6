/** What imports of every kind of record share: companies by name, statuses, addresses, tags. */
import type { AddressFields } from "../../domain/api/records.ts";
import { foldText } from "../../domain/text.ts";
import { createCompany } from "../companies/companies.ts";
import { contactById } from "../contacts/contacts.ts";
import { findStatus } from "../deals/statuses.ts";
import { type AddressOwner, addressesOf, insertAddress } from "../ground/records/addresses.ts";
import { refreshSearch, type Searchable } from "../ground/records/search.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import { change } from "../ground/store/change.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { findOrCreateTag, linkTag, type TagOwner } from "../tags/tags.ts";

const TAKEN_BACK = new Error("This was only tried out.");

/** Does the work and takes it back: what a preview tells is what would happen. */
export function tryOut<T>(account: Account, run: (tx: Tx) => T): T {
  const results: T[] = [];
  try {
    account.write((tx) => {
      results.push(run(tx));
      throw TAKEN_BACK;
    });
  } catch (error) {
    if (error !== TAKEN_BACK) throw error;
  }
  return results[0] as T;
}

export function companyNamed(db: Db, name: string): string | undefined {
  return db.get<{ id: string }>(
    `SELECT id FROM companies WHERE searchable_text = ? AND deleted_at IS NULL
     ORDER BY created_at, id LIMIT 1`,
    foldText(name.trim()),
  )?.id;
}

/** Finds companies by name and makes those that aren't there; `made` holds the folded names of these. */
export function companyBook(tx: Tx): { idOf(name: string): string; made: Set<string> } {
  const made = new Set<string>();
  return {
    made,
    idOf(name) {
      const known = companyNamed(tx, name);
      if (known) return known;
      made.add(foldText(name.trim()));
      return createCompany(tx, { name: name.trim() }).id;
    },
  };
}

/** What they wrote before they were contacts comes to their pages; nothing else starts. */
export function tellImported(tx: Tx, ids: Iterable<string>): void {
  for (const id of ids) {
    const payload = contactById(tx, id);
    change(tx, {
      entity: "contact",
      id,
      action: "imported",
      logged: false,
      event: "contact.imported",
      payload,
    });
  }
}

/** Those of the values for which the record has none. */
export function missingValues(
  db: Db,
  recordId: string,
  values: Record<string, string | null>,
): Record<string, string | null> {
  const held = db.all<{ field_key: string }>(
    `SELECT f.field_key FROM custom_field_values v JOIN custom_fields f ON f.id = v.custom_field_id
     WHERE v.entity_id = ? AND v.deleted_at IS NULL AND v.value IS NOT NULL`,
    recordId,
  );
  const keys = new Set(held.map((field) => field.field_key));
  return Object.fromEntries(Object.entries(values).filter(([key]) => !keys.has(key)));
}

/** Without the empty cells, which change nothing. */
export function filled<Fields extends object>(given: Fields): Partial<Fields> {
  return Object.fromEntries(Object.entries(given).filter(([, value]) => value)) as Partial<Fields>;
}

interface Noted {
  notes?: string | null;
}

/** Nothing that somebody has noted is written over, and nothing is noted twice. */
export function withNotes<Patch extends Noted>(before: Noted, patch: Patch): Patch {
  if (!before.notes || !patch.notes) return patch;
  const lines = (text: string) => `\n${text.replace(/\r\n?/g, "\n")}\n`;
  const [former, added] = [lines(before.notes), lines(patch.notes)];
  const all = `${before.notes}\n${patch.notes}`;
  const notes = former.includes(added) ? before.notes : added.includes(former) ? patch.notes : all;
  return { ...patch, notes };
}

/** Finds statuses by id or name. */
export function statusBook(db: Db) {
  const ids = new Map<string, string | null>();
  const unknown = new Set<string>();
  return {
    unknown: () => leftOut("These contact statuses don't exist and were left out", unknown),
    idOf(status: string | null | undefined): string | null {
      if (!status) return null;
      if (!ids.has(status)) {
        const id = findStatus(db, status)?.id ?? null;
        ids.set(status, id);
        if (!id) unknown.add(status);
      }
      return ids.get(status) ?? null;
    },
  };
}

const MOST_NAMED = 5;

/** What was not stored, as a sentence for the user; none when nothing was left out. */
export function leftOut(what: string, names: Set<string>): string[] {
  if (names.size === 0) return [];
  const some = [...names].slice(0, MOST_NAMED).join(", ");
  const rest = names.size > MOST_NAMED ? ` and ${names.size - MOST_NAMED} more` : "";
  return [`${what}: ${some}${rest}.`];
}

/** Adds the addresses that records don't have yet, and at the end lets searches find them. */
export function addressBook(tx: Tx, owner: AddressOwner, search: Searchable) {
  const changed = new Set<string>();
  return {
    add(recordId: string, address: AddressFields) {
      const others = addressesOf(tx, owner, recordId);
      if (others.some((other) => placeOf(other) === placeOf(address))) return;
      insertAddress(tx, owner, recordId, address, others);
      changed.add(recordId);
    },
    apply() {
      refreshSearch(tx, search, [...changed]);
    },
  };
}

/** What tells addresses apart; empty for one that says nothing. */
export function placeOf({ street, city, province, postal_code }: AddressFields): string {
  return foldText(street, city, province, postal_code);
}

/** Which records get which tags, put on at the end in one go for each tag. */
export function tagBook(tx: Tx, owner: TagOwner) {
  const records = new Map<string, string[]>();
  return {
    add(recordId: string, names: string[]) {
      for (const name of names) {
        const ids = records.get(name) ?? [];
        ids.push(recordId);
        records.set(name, ids);
      }
    },
    apply(made: Set<string>) {
      for (const [name, ids] of records) {
        const { id } = findOrCreateTag(tx, name);
        linkTag(tx, owner, ids, id, "applied", { source: "import", newIds: made });
      }
    },
  };
}
