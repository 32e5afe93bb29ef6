/** The definitions of custom fields. */
import { z } from "zod";
import {
  type CustomFieldRecord,
  type CustomFieldReply,
  type CustomFieldsReply,
  FIELD_ENTITIES,
  FIELD_TYPES,
  type FieldEntity,
} from "../../domain/api/tags.ts";
import { findRenamedChoices, type RenamedChoice } from "../../domain/choices.ts";
import { foldText } from "../../domain/text.ts";
import type { App } from "../core/area.ts";
import { name, readBody, readQuery } from "../core/http/read.ts";
import { mergeWithStored, withBefore } from "../core/records/changes.ts";
import { renameNotedChoice } from "../core/records/undo.ts";
import { renameChoiceUses } from "../core/records/uses.ts";
import { deleteWidespread } from "../core/records/widespread.ts";
import { refuse } from "../core/refusal.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";

const patch = z
  .object({
    name: name(),
    options: z.array(name()).max(500).nullable(),
    position: z.number().int().min(0),
  })
  .partial();
const newField = patch.extend({
  name: name(),
  entity_type: z.enum(FIELD_ENTITIES),
  type: z.enum(FIELD_TYPES),
});

/** The choices that records follow to their new names. Older desktops send one choice instead of a list. */
const renamedChoice = z.object({ from: name(), to: name() });
const follows = z.union([z.array(renamedChoice), renamedChoice.transform((choice) => [choice])]);
type Patch = z.output<typeof patch>;
type FieldChanges = Patch & { before?: Patch; follows?: RenamedChoice[] };

export function customFieldRoutes(app: App): void {
  app.get("/custom-fields", (c) => {
    const query = readQuery(c, z.object({ entity_type: z.enum(FIELD_ENTITIES).optional() }));
    const custom_fields = customFields(c.var.account, query.entity_type);
    return c.json({ custom_fields } satisfies CustomFieldsReply);
  });

  app.post("/custom-fields", async (c) => {
    const field = await readBody(c, newField);
    const custom_field = c.var.account.write((tx) => createCustomField(tx, field));
    return c.json({ custom_field } satisfies CustomFieldReply, 201);
  });

  app.patch("/custom-fields/:id", async (c) => {
    const changes = await readBody(c, withBefore(patch.extend({ follows: follows.optional() })));
    const custom_field = c.var.account.write((tx) =>
      updateCustomField(tx, c.req.param("id"), changes),
    );
    return c.json({ custom_field } satisfies CustomFieldReply);
  });

  app.get("/custom-fields/:id/holding", (c) => {
    const { value } = readQuery(c, z.object({ value: name() }));
    return c.json({ count: countHolding(c.var.account, c.req.param("id"), value) });
  });

  app.delete("/custom-fields/:id", async (c) => {
    await deleteWidespread(c.var.account, "custom_fields", c.req.param("id"));
    return c.json({ ok: true });
  });
}

type FieldRow = Omit<CustomFieldRecord, "options"> & { options: string | null };

export function customFields(db: Db, entity?: FieldEntity): CustomFieldRecord[] {
  const rows = db.all<FieldRow>(
    `SELECT id, entity_type, name, field_key, type, options, position, created_at FROM custom_fields
     WHERE deleted_at IS NULL AND entity_type = coalesce(?, entity_type) ORDER BY entity_type, position`,
    entity,
  );
  return rows.map((row) => ({ ...row, options: row.options ? JSON.parse(row.options) : null }));
}

function createCustomField(
  tx: Tx,
  { options, ...field }: z.output<typeof newField>,
): CustomFieldRecord {
  const fields = customFields(tx, field.entity_type);
  const id = insert(tx, "custom_fields", {
    position: Math.max(0, ...fields.map(({ position }) => position)) + 1,
    ...field,
    field_key: freeKey(tx, field.entity_type, field.name),
    options: options && JSON.stringify(options),
  });
  return customFieldById(tx, id);
}

function updateCustomField(
  tx: Tx,
  id: string,
  { follows = [], ...body }: FieldChanges,
): CustomFieldRecord {
  const field = customFieldById(tx, id);
  const { options, ...changes } = mergeWithStored(field, body);
  // The window asks the user only about choices that records use. The others are renamed without a question.
  const unheld = findRenamedChoices(field.options ?? [], options ?? []).filter(
    ({ from }) => countHolding(tx, id, from) === 0,
  );
  for (const renamed of [...follows, ...unheld]) renameChoice(tx, field, renamed);
  update(tx, "custom_fields", id, {
    ...changes,
    ...(options === undefined ? {} : { options: options && JSON.stringify(options) }),
  });
  return customFieldById(tx, id);
}

/** Changes the word in records, in notes for an undo, and in filters, steps and the like that name it. */
function renameChoice(tx: Tx, field: CustomFieldRecord, { from, to }: RenamedChoice): void {
  renameChoiceUses(tx, field, from, to);
  const values = "SELECT id FROM custom_field_values WHERE custom_field_id = ?";
  const valueIds = tx.all<{ id: string }>(values, field.id).map(({ id }) => id);
  renameNotedChoice(tx, valueIds, from, to);
  tx.run(
    `UPDATE custom_field_values SET value = ?, updated_at = ? WHERE custom_field_id = ? AND value = ?`,
    to,
    tx.now,
    field.id,
    from,
  );
}

const countHolding = (db: Db, id: string, value: string): number =>
  db.get<{ n: number }>(
    `SELECT count(*) AS n FROM custom_field_values
     WHERE custom_field_id = ? AND value = ? AND deleted_at IS NULL`,
    id,
    value,
  )?.n ?? 0;

function customFieldById(db: Db, id: string): CustomFieldRecord {
  const field = customFields(db).find((field) => field.id === id);
  if (!field) throw refuse("NOT_FOUND", "This field is no longer there.");
  return field;
}

/** Keys of deleted fields stay taken, so that a new field never shows the values of a deleted one. */
function freeKey(db: Db, entity: FieldEntity, label: string): string {
  const base =
    foldText(label)
      .replace(/[^a-z0-9]+/g, "_")
      .replace(/^_+|_+$/g, "") || "field";
  const taken = new Set(
    db
      .all<{ field_key: string }>(
        "SELECT field_key FROM custom_fields WHERE entity_type = ?",
        entity,
      )
      .map((row) => row.field_key),
  );
  let key = base;
  for (let n = 2; taken.has(key); n++) key = `${base}_${n}`;
  return key;
}
