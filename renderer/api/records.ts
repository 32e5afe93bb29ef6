/** Extends the operations on records: reloads lists after changes, and changes several tags or addresses at once. */
import type { Address, AddressFields } from "../../domain/api/records.ts";
import type { ChangedTask } from "../../domain/api/tasks.ts";
import type { Change } from "../../domain/changes.ts";
import { toastFollowUp } from "../ui/toast.tsx";
import type { bridge } from "./forward.ts";
import { type CachedKind, listCache } from "./list-cache.ts";

type Call = (...args: never[]) => Promise<unknown>;

const WRITES = [
  ...["create", "update", "delete", "bulkDelete", "bulkUpdate", "merge"],
  ...["reorder", "moveToStage", "toggle", "snooze", "materializeOccurrence"],
];

/** Returns the group with operations that clear the cached lists after each successful change. */
export function withFreshLists<G extends object>(kind: CachedKind, group: G): G {
  const entries = Object.entries(group).map(([name, call]) => [
    name,
    WRITES.includes(name) ? refreshListsAfter(kind, call) : call,
  ]);
  return Object.fromEntries(entries);
}

export function refreshListsAfter<F extends Call>(kinds: CachedKind | CachedKind[], write: F): F {
  const fresh = (...args: Parameters<F>) =>
    write(...args).then((reply) => {
      for (const kind of [kinds].flat()) listCache.invalidate(kind);
      return reply;
    });
  return fresh as F;
}

/** Says after a move that the guest hears nothing of it, because the meeting was booked in another program. */
export const namingUntoldGuests =
  <Args extends unknown[]>(move: (...args: Args) => Promise<ChangedTask | null>): typeof move =>
  async (...args) => {
    const task = await move(...args);
    const name = task?.untold_guest;
    const words = `${name} booked in another program and hears nothing of this from Halvery. Move the meeting there, too, or tell them yourself.`;
    toastFollowUp(name ? words : null);
    return task;
  };

const LISTS = new Map<string, CachedKind>([
  ["contact", "contacts"],
  ["company", "companies"],
  ["deal", "deals"],
]);

/** Lists show custom fields too. */
export const refreshListsAfterFields =
  (write: typeof bridge.customFields.setValues): typeof write =>
  async (entity, ...rest) => {
    const stored = await write(entity, ...rest);
    const kind = LISTS.get(entity);
    if (kind) listCache.invalidate(kind);
    return stored;
  };

type TagLink = (id: string, tagId: string) => Promise<unknown>;
type Tags = readonly { id: string }[];

/**
 * Adds and removes only the tags that the user changed, so that changes by others stay. If one fails, the others are
 * still changed.
 */
export function tagChanger(kind: CachedKind, add: TagLink, remove: TagLink) {
  return async (id: string, before: Tags, after: Tags): Promise<void> => {
    const idsOf = (tags: Tags) => new Set(tags.map((tag) => tag.id));
    const failures: unknown[] = [];
    const change = (link: TagLink, tagId: string) =>
      link(id, tagId).catch((failure) => failures.push(failure));
    for (const tagId of idsOf(after).difference(idsOf(before))) await change(add, tagId);
    for (const tagId of idsOf(before).difference(idsOf(after))) await change(remove, tagId);
    listCache.invalidate(kind);
    if (failures.length > 0) throw failures[0];
  };
}

export const addressesOf = (addresses: typeof bridge.contactAddresses) => ({
  create: (ownerId: string, address: SentAddress) =>
    addresses.create(ownerId, cleanAddressPayload(address)),
  update: (id: string, { before, ...address }: Change<SentAddress>) =>
    addresses.update(id, { ...cleanAddressPayload(address), before: cleanAddressPayload(before) }),
  delete: addresses.delete,
});

type SentAddress = AddressFields & Partial<Pick<Address, "id" | "created_at" | "updated_at">>;

/** Removes the fields that only the service writes. */
function cleanAddressPayload(address: SentAddress): AddressFields {
  const { id: _id, created_at: _created, updated_at: _updated, ...fields } = address;
  if (fields.is_primary === undefined) return fields;
  return { ...fields, is_primary: Boolean(fields.is_primary) };
}
