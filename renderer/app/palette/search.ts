/** Finds the records that the search offers for what is typed. */
import { foldText, wordsOf } from "../../../domain/text.ts";
import { type Found, RECORD_KINDS, type RecordKind } from "../record-kinds.ts";

export interface Answer {
  records: { of: RecordKind; found: Found }[];
  /** Not every kind of record could be searched. */
  incomplete: boolean;
}

export const NOTHING_FOUND: Answer = { records: [], incomplete: false };

/** Takes the query as typed. */
export async function searchRecords(query: string): Promise<Answer> {
  const wanted = query.trim() && query;
  const replies = await Promise.allSettled(RECORD_KINDS.map(({ find }) => find(wanted)));
  const failed = RECORD_KINDS.filter((_, index) => replies[index]?.status === "rejected");
  if (failed.some(({ needed }) => needed)) return { records: [], incomplete: true };
  return {
    records: RECORD_KINDS.flatMap((of, index) => {
      const reply = replies[index];
      const all = reply?.status === "fulfilled" ? reply.value : [];
      const shown = all.filter((found) => isWanted(of, found, wanted));
      return shown.slice(0, of.limit).map((found) => ({ of, found }));
    }),
    incomplete: failed.length > 0,
  };
}

/** Asked again at every key, so that the records of the last answer don't wait for the next. */
export function isWanted({ byWords }: RecordKind, { name, also }: Found, query: string): boolean {
  const text = foldText(name, also);
  const isThere = (word: string) => {
    const digits = /[a-z]/.test(word) ? "" : word.replace(/\D|^0+/g, "");
    return text.includes(word) || (digits !== "" && text.includes(digits));
  };
  return !byWords || wordsOf(query).every((word) => isThere(foldText(word)));
}
