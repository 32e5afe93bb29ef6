/** The last day to sign a document, in words: "Thursday, May 21, 2026". */
import { dayInWords } from "../calendar/times.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Db } from "../core/store/sqlite.ts";
import type { RequestRow } from "./rows.ts";

type Ending = Pick<RequestRow, "expires_at" | "status" | "voided_at">;

/** A document expires at the midnight after its last day. */
export const lastDay = (db: Db, { expires_at }: Pick<Ending, "expires_at">): string =>
  dayInWords(db, new Date(Date.parse(expires_at) - 1).toISOString(), accountZone(db));

/** Whether the document has expired, or had expired when it was voided. */
export const isTooLate = ({ status, expires_at, voided_at }: Ending, now: string): boolean =>
  (status === "sent" ? now : status === "voided" ? (voided_at ?? "") : "") >= expires_at;
