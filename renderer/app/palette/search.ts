import { foldText, splitWords } from "../../../domain/text.ts";
import { namedFirst } from "../../ui/search.ts";
import { RECORD_KINDS, type RecordKind, type SearchHit } from "../record-kinds.ts";

export interface SearchResult {
  records: { kind: RecordKind; hit: SearchHit }[];
  /** True if some kinds of records could not be searched. */
  incomplete: boolean;
}

export const EMPTY_RESULT: SearchResult = { records: [], incomplete: false };

export async function searchRecords(typed: string): Promise<SearchResult> {
  const query = typed.trim() && typed;
  const replies = await Promise.allSettled(RECORD_KINDS.map(({ find }) => find(query)));
  const failed = RECORD_KINDS.filter((_, index) => replies[index]?.status === "rejected");
  if (failed.some(({ required }) => required)) return { records: [], incomplete: true };
  const found = RECORD_KINDS.flatMap((kind, index) => {
    const reply = replies[index];
    const hits = reply?.status === "fulfilled" ? reply.value : [];
    const matching = hits.filter((hit) => matchesQuery(kind, hit, query));
    return matching.slice(0, kind.limit).map((hit) => ({ kind, hit }));
  });
  const sorted = namedFirst(found, ({ hit }) => hit.name, query);
  return {
    records: [...Map.groupBy(sorted, ({ kind }) => kind).values()].flat(),
    incomplete: failed.length > 0,
  };
}

/** `isLate` is true while the user types on, until the next result arrives. */
export function matchesQuery(
  { matchesAllWords }: RecordKind,
  { name, note, searchText }: SearchHit,
  query: string,
  isLate = false,
): boolean {
  const text = foldText(name, searchText, matchesAllWords ? null : note);
  const hasWord = (word: string) => {
    const digits = /[a-z]/.test(word) ? "" : word.replace(/\D|^0+/g, "");
    return text.includes(word) || (digits !== "" && text.includes(digits));
  };
  return !(matchesAllWords || isLate) || splitWords(query).every((word) => hasWord(foldText(word)));
}
