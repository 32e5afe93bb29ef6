/** Functions that imports of all kinds of records share. */
import { listNames } from "../../domain/list-names.ts";
import { foldText } from "../../domain/text.ts";
import { createCompany } from "../companies/companies.ts";
import { contactById } from "../contacts/contacts.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";
import { findStatus } from "../deals/statuses.ts";
import { findOrCreateTag, linkTag, type TagOwner } from "../tags/tags.ts";

const ROLL_BACK = new Error("This was only tried out.");

/** Runs an import and rolls it back, so that the preview shows exactly what the import would do. */
export function dryRun<T>(account: Account, run: (tx: Tx) => T): T {
  const results: T[] = [];
  try {
    account.write((tx) => {
      results.push(run(tx));
      throw ROLL_BACK;
    });
  } catch (error) {
    if (error !== ROLL_BACK) throw error;
  }
  return results[0] as T;
}

export function findCompany(db: Db, name: string): string | undefined {
  return db.get<{ id: string }>(
    `SELECT id FROM companies WHERE searchable_text = ? AND deleted_at IS NULL
     ORDER BY created_at, id LIMIT 1`,
    foldText(name.trim()),
  )?.id;
}

/** Finds companies by name, and creates missing ones. `createdNames` holds the folded names of new ones. */
export function companyFinder(tx: Tx): { idOf(name: string): string; createdNames: Set<string> } {
  const createdNames = new Set<string>();
  return {
    createdNames,
    idOf(name) {
      const existing = findCompany(tx, name);
      if (existing) return existing;
      createdNames.add(foldText(name.trim()));
      return createCompany(tx, { name: name.trim() }).id;
    },
  };
}

/** Listeners add earlier messages and calls to the pages of imported contacts. Nothing else starts. */
export function publishImported(tx: Tx, ids: Iterable<string>): void {
  for (const id of ids) {
    const payload = contactById(tx, id);
    recordChange(tx, {
      entity: "contact",
      id,
      action: "imported",
      logged: false,
      event: "contact.imported",
      payload,
    });
  }
}

/** Returns the filled custom fields of a record by their key. */
export function storedValues(db: Db, recordId: string): Map<string, string> {
  const stored = db.all<{ field_key: string; value: string }>(
    `SELECT f.field_key, v.value FROM custom_field_values v JOIN custom_fields f ON f.id = v.custom_field_id
     WHERE v.entity_id = ? AND v.deleted_at IS NULL AND v.value IS NOT NULL`,
    recordId,
  );
  return new Map(stored.map(({ field_key, value }) => [field_key, value]));
}

export function missingValues(
  db: Db,
  recordId: string,
  values: Record<string, string | null>,
): Record<string, string | null> {
  const stored = storedValues(db, recordId);
  return Object.fromEntries(Object.entries(values).filter(([key]) => !stored.has(key)));
}

/** Leaves out empty cells, because these don't change anything. */
export function withoutEmpty<Fields extends object>(fields: Fields): Partial<Fields> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value)) as Partial<Fields>;
}

interface WithNotes {
  notes?: string | null;
}

/** Adds to the notes instead of replacing them. Text that is there already isn't added again. */
export function appendNotes<Patch extends WithNotes>(before: WithNotes, patch: Patch): Patch {
  if (!before.notes || !patch.notes) return patch;
  const lines = (text: string) =>
    `\n${text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text}\n`;
  const [present, added] = [lines(before.notes), lines(patch.notes)];
  const all = `${before.notes}\n${patch.notes}`;
  const notes = present.includes(added)
    ? before.notes
    : added.includes(present)
      ? patch.notes
      : all;
  return { ...patch, notes };
}

/** Collects notes. `apply` stores each record once, because thousands of rows may be about one. */
export function noteWriter(
  tx: Tx,
  table: "contacts" | "companies",
  store: (tx: Tx, id: string, patch: { notes: string | null }) => unknown,
) {
  const added = new Map<string, Set<string>>();
  return {
    add(recordId: string, texts: string[]) {
      const known = added.get(recordId) ?? new Set();
      for (const text of texts) added.set(recordId, known.add(text));
    },
    apply() {
      for (const [id, texts] of added) {
        const sql = `SELECT notes FROM ${table} WHERE id = ?`;
        const before = tx.get<{ notes: string | null }>(sql, id) ?? { notes: null };
        const { notes } = [...texts].reduce(
          (merged, text) => appendNotes(merged, { notes: text }),
          { notes: before.notes },
        );
        if (notes !== before.notes) store(tx, id, { notes });
      }
    },
  };
}

export function statusFinder(db: Db) {
  const ids = new Map<string, string | null>();
  const unknown = new Set<string>();
  return {
    warnings: () => leftOutWarning("These contact statuses don't exist and were left out", unknown),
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

const MAX_NAMES = 5;

/** Returns a sentence for the user that says what wasn't imported, or nothing if `names` is empty. */
export function leftOutWarning(what: string, names: Set<string>): string[] {
  return names.size === 0 ? [] : [`${what}: ${listNames([...names], MAX_NAMES)}.`];
}

/** Collects the tags of records. `apply` adds each tag to all its records at once. */
export function tagWriter(tx: Tx, owner: TagOwner) {
  const records = new Map<string, string[]>();
  return {
    add(recordId: string, names: string[]) {
      for (const name of names) {
        const ids = records.get(name) ?? [];
        ids.push(recordId);
        records.set(name, ids);
      }
    },
    apply(createdIds: Set<string>) {
      for (const [name, ids] of records) {
        const { id } = findOrCreateTag(tx, name);
        linkTag(tx, owner, ids, id, "applied", { source: "import", newIds: createdIds });
      }
    },
  };
}
