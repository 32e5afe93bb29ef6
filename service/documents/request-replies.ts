/** Sent documents, as the list and the document's page show them. */
import { z } from "zod";
import type {
  SigningRequest,
  SigningRequestReply,
  SigningRequestsReply,
} from "../../domain/api/documents.ts";
import { foldText } from "../../domain/text.ts";
import { reachOf } from "../core/http/public-address.ts";
import { count, text } from "../core/http/read.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { failingEmails } from "./email-outcomes.ts";
import { toSigningRequest } from "./events.ts";
import { filledInBy } from "./filled-in.ts";
import { historyOf, withLabel } from "./history.ts";
import { signingAddress } from "./links.ts";
import { requestById, type SignerRow, signersInTurn, signersOf } from "./rows.ts";
import { sealingProblem } from "./sealing.ts";

export const requestFilter = z.object({
  q: text(200).optional(),
  status: z.enum(["sent", "completed", "declined", "voided"]).optional(),
  contact_id: text(100).optional(),
  limit: count(200, 50),
  offset: count(1_000_000, 0),
});
type RequestFilter = z.output<typeof requestFilter>;

export function listRequests(
  db: Db,
  { limit, offset, ...conditions }: RequestFilter,
): SigningRequestsReply {
  const ids = findRequestIds(db, conditions);
  const requests = ids.slice(offset, offset + limit).map((id) => signingRequestById(db, id));
  return { requests, has_more: ids.length > offset + limit, total: ids.length };
}

/** Returns the newest first. */
function findRequestIds(
  db: Db,
  { q, status, contact_id }: Omit<RequestFilter, "limit" | "offset">,
): string[] {
  const searchWords = foldText(q).split(/\s+/).filter(Boolean);
  const found = db.all<{ id: string; words: string | null }>(
    `SELECT id, iif(?3, title || ' ' || (SELECT group_concat(name || ' ' || email, ' ')
         FROM signing_signers s WHERE s.request_id = r.id), NULL) AS words
     FROM signing_requests r WHERE deleted_at IS NULL AND is_hidden = 0 AND (?1 IS NULL OR status = ?1)
       AND ${contact_id ? HAS_CONTACT : "?2 IS NULL"}
     ORDER BY created_at DESC, rowid DESC`,
    status ?? null,
    contact_id ?? null,
    searchWords.length,
  );
  const holds = (words: string) => searchWords.every((word) => words.includes(word));
  return found.filter(({ words }) => holds(foldText(words))).map(({ id }) => id);
}

const HAS_CONTACT =
  "id IN (SELECT request_id FROM signing_signers WHERE contact_id = ?2 AND deleted_at IS NULL)";

export const signingRequestById = (db: Db, id: string): SigningRequest =>
  toSigningRequest(requestById(db, id), signersOf(db, id));

export function requestDetails(
  service: Service,
  account: Account,
  id: string,
): SigningRequestReply {
  const request = requestById(account, id);
  const signers = signersOf(account, id);
  const reach = reachOf(service);
  const turns = signersInTurn(request, signers, account.now().toISOString()).map(
    (signer) => signer.id,
  );
  // The sender signs from this page. Others get their link by email, unless it opens only on this computer or network.
  const signsHere = ({ is_sender }: SignerRow) => Boolean(is_sender) || reach !== "everybody";
  const { message, pages, expires_at, voided_at, void_reason, original_sha256, signed_sha256 } =
    request;
  return {
    request: {
      ...toSigningRequest(request, signers),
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
    signers: signers.map((signer) => ({
      id: signer.id,
      name: signer.name,
      email: signer.email,
      role: signer.role,
      role_label: signer.role_label,
      is_sender: signer.is_sender === 1,
      contact_id: signer.contact_id,
      status: signer.status,
      notified_at: signer.notified_at,
      viewed_at: signer.viewed_at,
      signed_at: signer.signed_at,
      declined_at: signer.declined_at,
      decline_reason: signer.decline_reason,
      filled_in: filledInBy(request, signer),
      sign_url:
        turns.includes(signer.id) && signsHere(signer)
          ? signingAddress(service, account.id, signer)
          : null,
    })),
    events: [...historyOf(account, id), ...failingEmails(account, id).map(withLabel)],
    reach,
  };
}
