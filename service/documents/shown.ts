/** Documents that were sent, as their list and their pages show them. */
import { z } from "zod";
import type {
  SigningRequest,
  SigningRequestReply,
  SigningRequestsReply,
} from "../../domain/api/documents.ts";
import { foldText } from "../../domain/text.ts";
import { reachOf } from "../ground/http/public-address.ts";
import { count, text } from "../ground/http/read.ts";
import type { Service } from "../ground/service.ts";
import type { Account } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { filledInBy } from "./filled.ts";
import { historyOf, inWords } from "./history.ts";
import { signingAddress } from "./links.ts";
import { failingMails } from "./mailed.ts";
import { inTurn, requestById, type SignerRow, signersOf } from "./rows.ts";
import { sealingProblem } from "./sealing.ts";
import { listed } from "./told.ts";

export const requestFilter = z.object({
  q: text(200).optional(),
  status: z.enum(["sent", "completed", "declined", "voided"]).optional(),
  contact_id: text(100).optional(),
  limit: count(200, 50),
  offset: count(1_000_000, 0),
});
type Filter = z.output<typeof requestFilter>;

/**
 * Finds all matching ids first, as the total needs them, and loads only the requests of the wanted
 * page. With 130 matches, an offset of 100 and a limit of 50, the reply has 30 requests, a total
 * of 130 and no more to come, since 130 isn't above 150.
 */
export function listRequests(db: Db, { limit, offset, ...wanted }: Filter): SigningRequestsReply {
  const ids = idsOf(db, wanted);
  const requests = ids.slice(offset, offset + limit).map((id) => listedById(db, id));
  return { requests, has_more: ids.length > offset + limit, total: ids.length };
}

/** The newest first. */
function idsOf(db: Db, { q, status, contact_id }: Omit<Filter, "limit" | "offset">): string[] {
  // A search of nothing but spaces gives no words, just like a missing one, and then no request is
  // filtered out by its text.
  const typed = foldText(q).split(/\s+/).filter(Boolean);
  // `?3` is the number of typed words. At 0 the title, names and addresses aren't gathered, which
  // saves the inner query for each row. Both variants of the contact condition mention `?2`, so
  // the three values fit either way. The `rowid` settles the order of requests created at the same
  // moment, which keeps the pages stable.
  const found = db.all<{ id: string; words: string | null }>(
    `SELECT id, iif(?3, title || ' ' || (SELECT group_concat(name || ' ' || email, ' ')
         FROM signing_signers s WHERE s.request_id = r.id), NULL) AS words
     FROM signing_requests r WHERE deleted_at IS NULL AND is_hidden = 0 AND (?1 IS NULL OR status = ?1)
       AND ${contact_id ? OF_CONTACT : "?2 IS NULL"}
     ORDER BY created_at DESC, rowid DESC`,
    status ?? null,
    contact_id ?? null,
    typed.length,
  );
  // Each typed word has to occur somewhere, in any order and also inside other words: "ann lea"
  // finds "lease joanna". Both sides go through `foldText`, otherwise they wouldn't be comparable.
  const holds = (words: string) => typed.every((word) => words.includes(word));
  return found.filter(({ words }) => holds(foldText(words))).map(({ id }) => id);
}

/**
 * A request is listed once even if the contact signs it in two roles, because `IN` doesn't
 * multiply rows as a join would.
 */
const OF_CONTACT =
  "id IN (SELECT request_id FROM signing_signers WHERE contact_id = ?2 AND deleted_at IS NULL)";

/**
 * Uses `requestById`, the same lookup as the document's page, so list and page build their common
 * part from the same rows.
 */
export const listedById = (db: Db, id: string): SigningRequest =>
  listed(requestById(db, id), signersOf(db, id));

export function shownRequest(service: Service, account: Account, id: string): SigningRequestReply {
  const request = requestById(account, id);
  const signers = signersOf(account, id);
  const reach = reachOf(service);
  // Whose turn it is gets worked out once for all signers, at one moment, so the rows of a reply
  // can't contradict each other.
  const turns = inTurn(request, signers, account.now().toISOString()).map((one) => one.id);
  // If the reach is "everybody", only the sender's own row can carry a signing address. With any
  // other reach, each signer can have one, provided that it is the signer's turn.
  const isHere = ({ is_sender }: SignerRow) => Boolean(is_sender) || reach !== "everybody";
  const { message, pages, expires_at, voided_at, void_reason, original_sha256, signed_sha256 } =
    request;
  // The database keeps yes and no as 1 and 0, which are turned into booleans here. The sealing
  // problem is looked up only while there is no signed file, so an old error doesn't show beside a
  // finished copy. Failed emails follow after the whole history and aren't sorted into it by time.
  return {
    request: {
      ...listed(request, signers),
      message,
      pages,
      ordered: request.ordered === 1,
      expires_at,
      has_signed_file: request.signed_file !== null,
      sealing_problem: request.signed_file ? null : sealingProblem(account, id),
      voided_at,
      void_reason,
      original_sha256,
      signed_sha256,
    },
    signers: signers.map((one) => ({
      id: one.id,
      name: one.name,
      email: one.email,
      role: one.role,
      role_label: one.role_label,
      is_sender: one.is_sender === 1,
      contact_id: one.contact_id,
      status: one.status,
      notified_at: one.notified_at,
      viewed_at: one.viewed_at,
      signed_at: one.signed_at,
      declined_at: one.declined_at,
      decline_reason: one.decline_reason,
      filled_in: filledInBy(request, one),
      sign_url:
        turns.includes(one.id) && isHere(one) ? signingAddress(service, account.id, one) : null,
    })),
    events: [...historyOf(account, id), ...failingMails(account, id).map(inWords)],
    reach,
  };
}
