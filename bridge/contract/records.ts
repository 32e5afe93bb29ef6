/** What several kinds of record have alike. */
import type {
  Address,
  AddressFields,
  DeletedKind,
  DeletedRecordsReply,
  Deleting,
  RestoreReply,
  Undoable,
} from "../../domain/api/records.ts";
import type { Change } from "../../domain/changes.ts";
import { group, passed, request } from "../operation.ts";

/** An address as the rows of lists carry it. */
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

/** Null stands for an address that is no longer there. */
export const addressGroup = <Prefix extends string>(prefix: Prefix) =>
  group(prefix, {
    /** The primary one first, then the oldest. */
    list: request<(recordId: string) => Address[]>(),
    create: request<(recordId: string, fields: AddressFields) => Address | null>(),
    update: request<(id: string, fields: Change<AddressFields>) => Address | null>(),
    /** Answers the record's whole list. */
    makePrimary: request<(id: string) => Address[] | null>(),
    delete: request<(id: string) => { ok: true }>(),
  });

/** What was deleted in the last 30 days. */
export const recentlyDeleted = group("recentlyDeleted", {
  list: request<
    (kind: DeletedKind, options?: { limit?: number; offset?: number }) => DeletedRecordsReply
  >(),
  restore: request<(kind: DeletedKind, ids: string[]) => RestoreReply>(),
  /** What else will happen, in sentences for the question that comes before. */
  consequences: passed<(deleting: Deleting) => string[]>("POST /consequences", "consequences"),
  /** Takes back the deletion of what has no list of its own here. */
  undo: passed<(kind: Undoable, ids: string[]) => void>("POST /undo {kind, ids}"),
  /** Undoes one delete by its stamp. */
  restoreDelete: request<(kind: DeletedKind, deletedAt: string) => RestoreReply>(),
});
