/** Takes back what an import or another change of many records has done. */
import { companyKind, companySearch } from "../companies/companies.ts";
import { tellTakenBack } from "../contacts/bulk.ts";
import { contactKind, contactSearch } from "../contacts/contacts.ts";
import { dealKind } from "../deals/deals.ts";
import { keepPrimary } from "../ground/records/addresses.ts";
import { keepStamp, stampOf, takeBack } from "../ground/records/batches.ts";
import { deleteLiving } from "../ground/records/lifecycle.ts";
import { refreshSearch } from "../ground/records/search.ts";
import { dropTwins } from "../ground/records/twins.ts";
import { softDelete, type Tx } from "../ground/store/account.ts";
import { linksTo } from "../ground/store/tables.ts";
import { letGoOfTexts } from "../texts/texts.ts";

const KINDS = { contacts: contactKind, companies: companyKind, deals: dealKind };
const SEARCHED = { contacts: contactSearch, companies: companySearch };

/** Others may have begun to use them. */
const SHARED = ["companies", "tags"];

/** Answers whether more is left, for another request. */
export function undoBatch(loud: Tx, id: string): boolean {
  const tx: Tx = { ...loud, quiet: true };
  // All parts have the stamp of the first one, so that they can be restored at one press.
  const first = stampOf(tx, id);
  const { made, changed, isLeft } = takeBack(tx, id);
  for (const [table, ids] of changed) dropTwins(tx, table, ids);
  const values = [changed, made].flatMap((rows) => rows.get("custom_field_values") ?? []);
  tellTakenBack(tx, id, [...(changed.get("contacts") ?? []), ...ownersOfValues(tx, values)]);
  // Once nothing else names them.
  const tagsLast = [...made].sort(([one], [other]) => +(one === "tags") - +(other === "tags"));
  for (const [table, ids] of tagsLast) {
    const own = SHARED.includes(table) ? ids.filter((one) => !isNamed(tx, table, one)) : ids;
    if (table === "contacts") letGoOfTexts(tx, own);
    const kind = KINDS[table as keyof typeof KINDS];
    if (kind) keepStamp(tx, id, deleteLiving(tx, kind, own, first)?.deleted_at);
    else for (const one of own) softDelete(tx, table, one);
  }
  for (const table of ["contacts", "companies"] as const) {
    const owners = ownersOf(tx, table, made);
    if (owners.length > 0) keepPrimary(tx, SEARCHED[table].addresses, owners);
    const ids = new Set([...(changed.get(table) ?? []), ...owners]);
    if (ids.size > 0) refreshSearch(tx, SEARCHED[table], [...ids]);
  }
  return isLeft;
}

/** The log names everything, and its own addresses and tags name a company. */
const isNamed = (tx: Tx, table: string, id: string): boolean =>
  linksTo(tx.tables, table)
    .filter(({ kind, deleted, once }) => !once?.length && (!kind || deleted === "goes"))
    .some((link) =>
      tx.get(
        `SELECT 1 FROM ${link.table} WHERE ${link.column} = ? AND deleted_at IS NULL LIMIT 1`,
        id,
      ),
    );

const ownersOfValues = (tx: Tx, ids: string[]): string[] =>
  tx
    .all<{ id: string }>(
      "SELECT entity_id AS id FROM custom_field_values WHERE id IN (SELECT value FROM json_each(?))",
      JSON.stringify(ids),
    )
    .map(({ id }) => id);

/** Searches look at addresses, too. */
function ownersOf(tx: Tx, table: keyof typeof SEARCHED, made: Map<string, string[]>): string[] {
  const { addresses } = SEARCHED[table];
  return tx
    .all<{ id: string }>(
      `SELECT DISTINCT ${addresses.column} AS id FROM ${addresses.table}
       WHERE id IN (SELECT value FROM json_each(?))`,
      JSON.stringify(made.get(addresses.table) ?? []),
    )
    .map(({ id }) => id);
}
