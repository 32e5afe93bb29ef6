/** Stores the postal addresses of contacts and companies. If a record has addresses, exactly one of them is the primary one. */
import { z } from "zod";
import type { AddressesReply, AddressFields } from "../../../domain/api/records.ts";
import { countryName } from "../../../domain/countries.ts";
import type { App } from "../area.ts";
import { line, prose, readBody, text } from "../http/read.ts";
import { refuse } from "../refusal.ts";
import { accountCountry } from "../settings/country.ts";
import { insert, softDelete, type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { assertNoConflict, changesOf, withBefore } from "./changes.ts";

export interface AddressOwner {
  /** The table of the records, which is also the path of their routes. */
  records: "contacts" | "companies";
  table: string;
  column: string;
  /** Is called after each change of a record's addresses. Throws if the record doesn't exist. */
  changed(tx: Tx, recordId: string): void;
}

type Addresses = AddressesReply["addresses"];

const fields = z.object({
  label: line(200),
  custom_label: line(200),
  is_primary: z
    .union([z.literal([0, 1]), z.boolean()])
    .transform((flag) => (flag ? 1 : 0))
    .optional(),
  street: line(500),
  city: line(200),
  province: line(200),
  postal_code: line(50),
  country: line(200),
  notes: prose(5_000),
});

export function addressRoutes(app: App, owner: AddressOwner): void {
  const path = `/${owner.records}/:id/addresses` as const;

  app.post(path, async (c) => {
    const given = await readBody(c, fields.extend({ country: text(200).nullish() }));
    // An empty text means "no country". If the field is missing, the account's country is used, as the form says.
    const country = given.country?.trim() ?? countryName(accountCountry(c.var.account));
    const address = { ...given, country: country || null };
    const id = c.req.param("id");
    const addresses = c.var.account.write((tx) => addAddress(tx, owner, id, address));
    return c.json({ addresses } satisfies AddressesReply, 201);
  });

  app.patch(`${path}/:address`, async (c) => {
    const patch = await readBody(c, withBefore(fields));
    const { id, address } = c.req.param();
    const addresses = c.var.account.write((tx) => updateAddress(tx, owner, id, address, patch));
    return c.json({ addresses } satisfies AddressesReply);
  });

  app.delete(`${path}/:address`, (c) => {
    const { id, address } = c.req.param();
    const addresses = c.var.account.write((tx) => deleteAddress(tx, owner, id, address));
    return c.json({ addresses } satisfies AddressesReply);
  });
}

export function addressesOf(db: Db, { table, column }: AddressOwner, recordId: string): Addresses {
  return db.all(
    `SELECT * FROM ${table} WHERE ${column} = ? AND deleted_at IS NULL
     ORDER BY is_primary DESC, created_at`,
    recordId,
  );
}

function addAddress(
  tx: Tx,
  owner: AddressOwner,
  recordId: string,
  address: AddressFields,
): Addresses {
  const id = insertAddress(tx, owner, recordId, address, addressesOf(tx, owner, recordId));
  return ensurePrimary(tx, owner, recordId, address.is_primary ? id : undefined);
}

/** Stores an address without calling `changed`. */
export function insertAddress(
  tx: Tx,
  owner: AddressOwner,
  recordId: string,
  address: AddressFields,
  others: Addresses,
): string {
  const newest = others
    .map((other) => other.created_at)
    .sort()
    .at(-1);
  // Clients find the new address by its time, so no two addresses of a record may have the same.
  const time = Math.max(Date.parse(tx.now), newest ? Date.parse(newest) + 1 : 0);
  return insert(tx, owner.table, {
    ...address,
    [owner.column]: recordId,
    label: address.label || "Other",
    is_primary: others.length === 0,
    created_at: new Date(time).toISOString(),
  });
}

function updateAddress(
  tx: Tx,
  owner: AddressOwner,
  recordId: string,
  id: string,
  { is_primary, before: began, ...patch }: AddressFields & { before?: AddressFields },
): Addresses {
  const addresses = addressesOf(tx, owner, recordId);
  const before = addresses.find((address) => address.id === id);
  if (!before) throw refuse("NOT_FOUND", "This address is no longer there.");
  assertNoConflict(before, patch, began);
  if (patch.label === null) patch.label = "Other";
  const changes = changesOf(before, patch);
  if (!changes && !(is_primary && !before.is_primary)) return addresses;
  update(tx, owner.table, id, { ...changes });
  return ensurePrimary(tx, owner, recordId, is_primary ? id : undefined);
}

function deleteAddress(tx: Tx, owner: AddressOwner, recordId: string, id: string): Addresses {
  const addresses = addressesOf(tx, owner, recordId);
  if (!addresses.some((address) => address.id === id)) return addresses;
  softDelete(tx, owner.table, id);
  return ensurePrimary(tx, owner, recordId);
}

/** Makes the oldest address the primary one in records that have lost theirs. */
export function keepPrimary(
  tx: Tx,
  { table, column }: Pick<AddressOwner, "table" | "column">,
  recordIds: string[],
): void {
  const ofSame = `SELECT id FROM ${table} other WHERE other.${column} = ${table}.${column} AND deleted_at IS NULL`;
  tx.run(
    `UPDATE ${table} SET is_primary = 1 WHERE ${column} IN (SELECT value FROM json_each(?))
       AND id = (${ofSame} ORDER BY created_at LIMIT 1) AND NOT EXISTS (${ofSame} AND is_primary = 1)`,
    JSON.stringify(recordIds),
  );
}

/** Makes sure that one address is the primary one: the given one, otherwise the present one, otherwise the oldest. */
function ensurePrimary(tx: Tx, owner: AddressOwner, recordId: string, primary?: string): Addresses {
  const chosen = primary ?? addressesOf(tx, owner, recordId)[0]?.id;
  tx.run(
    `UPDATE ${owner.table} SET is_primary = (id = ?)
     WHERE ${owner.column} = ? AND deleted_at IS NULL AND is_primary <> (id = ?)`,
    chosen,
    recordId,
    chosen,
  );
  owner.changed(tx, recordId);
  return addressesOf(tx, owner, recordId);
}
