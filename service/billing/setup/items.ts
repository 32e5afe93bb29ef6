/** Items that are billed again and again. */
import type { SavedItem, SavedItemBody } from "../../../domain/api/billing/saved.ts";
import { refuse } from "../../ground/refusal.ts";
import { insert, type Tx, update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";

type Row = Omit<SavedItem, "prices"> & { prices: string };

export const savedItems = (db: Db): SavedItem[] =>
  db
    .all<Row>(`SELECT ${COLUMNS} WHERE deleted_at IS NULL ORDER BY name COLLATE NOCASE, id`)
    .map(readItem);

export function itemById(db: Db, id: string): SavedItem {
  const row = db.get<Row>(`SELECT ${COLUMNS} WHERE id = ? AND deleted_at IS NULL`, id);
  if (!row) throw refuse("NOT_FOUND", "This saved item is no longer there.");
  return readItem(row);
}

const COLUMNS =
  "id, name, description, base_currency, unit_price, default_tax_rate, prices FROM invoice_items";

function readItem({ prices, ...item }: Row): SavedItem {
  const list = Object.entries<string>(JSON.parse(prices));
  return { ...item, prices: list.map(([currency, unit_price]) => ({ currency, unit_price })) };
}

export function saveItem(tx: Tx, { prices, ...fields }: SavedItemBody, id?: string): SavedItem {
  const columns = { ...fields, prices: JSON.stringify(prices) };
  if (id) {
    itemById(tx, id);
    update(tx, "invoice_items", id, columns);
  }
  return itemById(tx, id ?? insert(tx, "invoice_items", columns));
}
