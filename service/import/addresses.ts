/** Adds the addresses of imported records, and completes those that lack a part. */
import type { AddressFields } from "../../domain/api/records.ts";
import { includesAddress, isEmptyAddress } from "../../domain/import/company-addresses.ts";
import { type AddressOwner, addressesOf, insertAddress } from "../core/records/addresses.ts";
import { refreshSearch, type Searchable } from "../core/records/search.ts";
import { type Tx, update } from "../core/store/account.ts";

/** More are compared slowly, and nobody reads them. */
const MAX_ADDRESSES = 50;

/** `apply` updates the search texts. */
export function addressWriter(tx: Tx, owner: AddressOwner, search: Searchable) {
  const changed = new Set<string>();
  return {
    /**
     * Returns "full" if the address wasn't stored, because the record has too many. With `onlyFirst`, a record that has
     * an address keeps it, but that may be completed.
     */
    add(
      recordId: string,
      address: AddressFields,
      { onlyFirst = false } = {},
    ): "added" | "known" | "full" {
      const others = addressesOf(tx, owner, recordId);
      if (isEmptyAddress(address) || others.some((other) => includesAddress(other, address)))
        return "known";
      const incomplete = others.find(
        (other) => !isEmptyAddress(other) && includesAddress(address, other),
      );
      if (!incomplete && onlyFirst && others.length > 0) return "known";
      if (!incomplete && others.length >= MAX_ADDRESSES) return "full";
      changed.add(recordId);
      if (incomplete) {
        update(tx, owner.table, incomplete.id, missingParts(incomplete, address));
        return "known";
      }
      const id = insertAddress(tx, owner, recordId, address, others);
      // Invoices show the main address, so a city alone makes room for a whole address.
      const main = others.find((other) => other.is_primary);
      if (main && !main.street && address.street) {
        update(tx, owner.table, main.id, { is_primary: 0 });
        update(tx, owner.table, id, { is_primary: 1 });
      }
      return "added";
    },
    apply() {
      refreshSearch(tx, search, [...changed]);
    },
  };
}

/** The street may be longer in the new address. */
const missingParts = (stored: AddressFields, { street, ...rest }: AddressFields) => ({
  ...(street ? { street } : {}),
  ...Object.fromEntries(
    Object.entries(rest).filter(([name, text]) => text && !stored[name as keyof AddressFields]),
  ),
});
