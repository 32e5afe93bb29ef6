/** Operations for several kinds of record. */
import type {
  Address,
  AddressFields,
  DeletedKind,
  DeletedRecordsReply,
  PlannedDeletion,
  RestoreReply,
  UndoableTable,
} from "../../domain/api/records.ts";
import type { Change } from "../../domain/changes.ts";
import { forward, group, request } from "../operation.ts";

export type ListedAddress = Pick<
  Address,
  | "id"
  | "label"
  | "custom_label"
  | "is_primary"
  | "street"
  | "city"
  | "province"
  | "postal_code"
  | "country"
  | "notes"
>;

/** Null means that the address or its record no longer exists. */
export const addressGroup = <Prefix extends string>(prefix: Prefix) =>
  group(prefix, {
    /** The primary one first, then the oldest. */
    list: request<(recordId: string) => Address[]>(),
    create: request<(recordId: string, fields: AddressFields) => Address | null>(),
    update: request<(id: string, fields: Change<AddressFields>) => Address | null>(),
    /** Returns all addresses of the record. */
    makePrimary: request<(id: string) => Address[] | null>(),
    delete: request<(id: string) => { ok: true }>(),
  });

/** Records that were deleted in the last 30 days. */
export const recentlyDeleted = group("recentlyDeleted", {
  list: request<
    (kind: DeletedKind, options?: { limit?: number; offset?: number }) => DeletedRecordsReply
  >(),
  restore: request<(kind: DeletedKind, ids: string[]) => RestoreReply>(),
  /** Returns sentences about what else will change, for the question before deleting. */
  consequences: forward<(deleting: PlannedDeletion) => string[]>(
    "POST /consequences",
    "consequences",
  ),
  /** Restores things that `list` doesn't contain, such as tags. */
  undo: forward<(kind: UndoableTable, ids: string[]) => void>("POST /undo {kind, ids}"),
  /** Restores one deletion. All its records have the same `deleted_at`. */
  restoreDelete: request<(kind: DeletedKind, deletedAt: string) => RestoreReply>(),
});
