/** What the page's side adds to the operations on records: fresh lists after a write, whole tag sets, addresses. */
import { type CachedKind, listCache } from "../../records/list-cache.ts";

type Call = (...args: never[]) => Promise<unknown>;

const WRITES = ["create", "update", "delete", "bulkDelete", "bulkUpdate"];

/** The same group; after a write that went well, the lists kept of the kind are no longer used. */
export function withFreshLists<G extends object>(kind: CachedKind, group: G): G {
  const entries = Object.entries(group).map(([name, call]) => [
    name,
    WRITES.includes(name) ? freshAfter(kind, call) : call,
  ]);
  return Object.fromEntries(entries);
}

export function freshAfter<F extends Call>(kind: CachedKind, write: F): F {
  const fresh = (...args: Parameters<F>) =>
    write(...args).then((reply) => {
      listCache.invalidate(kind);
      return reply;
    });
  return fresh as F;
}

interface TagOperations {
  get: (id: string) => Promise<{ tags?: { id: string }[] } | null>;
  add: (id: string, tagId: string) => Promise<unknown>;
  remove: (id: string, tagId: string) => Promise<unknown>;
}

/** Gives a record exactly the tags listed, one change after the other. */
export function tagSetter(kind: CachedKind, { get, add, remove }: TagOperations) {
  return async (id: string, tagIds: readonly string[]): Promise<void> => {
    const wanted = new Set(tagIds);
    const present = new Set((await get(id))?.tags?.map((tag) => tag.id));
    for (const tagId of wanted.difference(present)) await add(id, tagId);
    for (const tagId of present.difference(wanted)) await remove(id, tagId);
    listCache.invalidate(kind);
  };
}

type Address = Record<string, unknown>;

export interface AddressOperations {
  list: (ownerId: string) => Promise<Address[]>;
  create: (ownerId: string, address: Address) => Promise<Address | null>;
  update: (id: string, address: Address) => Promise<Address | null>;
  delete: (id: string) => Promise<unknown>;
}

/** A record's addresses, each named by the record's id and its own. */
export const addressesOf = (addresses: AddressOperations) => ({
  list: (ownerId: string) => addresses.list(ownerId),
  create: (ownerId: string, address: Address) =>
    addresses.create(ownerId, cleanAddressPayload(address)),
  update: (_ownerId: string, id: string, address: Address) =>
    addresses.update(id, cleanAddressPayload(address)),
  delete: (_ownerId: string, id: string) => addresses.delete(id),
});

/** An address as read from a list, without what only the service writes. */
function cleanAddressPayload({ id: _id, created_at: _at, updated_at: _on, ...address }: Address) {
  if (address.is_primary === undefined) return address;
  return { ...address, is_primary: Boolean(address.is_primary) };
}
