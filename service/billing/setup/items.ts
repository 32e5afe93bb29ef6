/** Saved items, for invoices and quotes. */
import type { SavedItem, SavedItemBody } from "../../../domain/api/billing/saved.ts";
import { mergeWithStored } from "../../core/records/changes.ts";
import { refuse } from "../../core/refusal.ts";
import { insert, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";

type ItemRow = Omit<SavedItem, "prices"> & { prices: string };

export const savedItems = (db: Db): SavedItem[] =>
  db
    .all<ItemRow>(`SELECT ${COLUMNS} WHERE deleted_at IS NULL ORDER BY folded(name), id`)
    .map(toItem);

export function itemById(db: Db, id: string): SavedItem {
  const row = db.get<ItemRow>(`SELECT ${COLUMNS} WHERE id = ? AND deleted_at IS NULL`, id);
  if (!row) throw refuse("NOT_FOUND", "This saved item is no longer there.");
  return toItem(row);
}

const COLUMNS =
  "id, name, description, base_currency, unit_price, default_tax_rate, prices FROM invoice_items";

function toItem({ prices, ...item }: ItemRow): SavedItem {
  const list = Object.entries<string>(JSON.parse(prices));
  return { ...item, prices: list.map(([currency, unit_price]) => ({ currency, unit_price })) };
}

export const createItem = (tx: Tx, body: SavedItemBody): SavedItem =>
  itemById(tx, insert(tx, "invoice_items", columnsOf(body)));

export function changeItem(
  tx: Tx,
  id: string,
  body: SavedItemBody & { before?: object },
): SavedItem {
  const { prices, ...item } = itemById(tx, id);
  // The page sends all prices in one list, including the item's own.
  const basePrice = { currency: item.base_currency, unit_price: item.unit_price };
  const list = [basePrice, ...prices].map(({ currency, unit_price }) => [currency, unit_price]);
  const next = mergeWithStored({ ...item, prices: Object.fromEntries(list) }, body);
  update(tx, "invoice_items", id, columnsOf(next));
  return itemById(tx, id);
}

const columnsOf = ({ prices, ...fields }: SavedItemBody) => ({
  ...fields,
  prices: JSON.stringify(prices),
});
