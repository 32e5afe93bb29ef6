/** Reads requests and signers, and adds events to a document's history. */
import type {
  PdfPageSize,
  RequestSigner,
  SigningEvent,
  SigningField,
  SigningStatus,
} from "../../domain/api/documents.ts";
import { refuse } from "../core/refusal.ts";
import { insert, type Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import type { Answers } from "./answers.ts";

export interface RequestRow {
  id: string;
  template_id: string | null;
  title: string;
  message: string | null;
  status: SigningStatus;
  ordered: 0 | 1;
  file: string;
  size_bytes: number;
  original_sha256: string;
  pages: PdfPageSize[];
  fields: SigningField[];
  send_via: "smtp" | "resend" | "halvery" | null;
  from_email: string | null;
  expires_at: string;
  created_at: string;
  sent_at: string | null;
  completed_at: string | null;
  voided_at: string | null;
  void_reason: string | null;
  signed_file: string | null;
  signed_sha256: string | null;
  certificate_file: string | null;
}

export interface SignerRow
  extends Omit<
    RequestSigner,
    "is_sender" | "sign_url" | "declined_at" | "signed_at" | "filled_in"
  > {
  request_id: string;
  position: number;
  is_sender: 0 | 1;
  link_key: string;
  signed_at: string | null;
  declined_at: string | null;
  answers: Answers | null;
}

export type SignerKey = Pick<SignerRow, "id" | "request_id">;

const DOCUMENT_DELETED = "This document is no longer there.";

export function findRequest(db: Db, id: string): RequestRow | undefined {
  const row = db.get<Record<string, string>>(
    "SELECT * FROM signing_requests WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!row) return undefined;
  const { pages = "", fields = "" } = row;
  return { ...row, pages: JSON.parse(pages), fields: JSON.parse(fields) } as unknown as RequestRow;
}

export function requestById(db: Db, id: string): RequestRow {
  const request = findRequest(db, id);
  if (!request) throw refuse("NOT_FOUND", DOCUMENT_DELETED);
  return request;
}

/** Returns the signers in the order in which they sign. */
export const signersOf = (db: Db, requestId: string): SignerRow[] =>
  db
    .all<Omit<SignerRow, "answers"> & { answers: string | null }>(
      "SELECT * FROM signing_signers WHERE request_id = ? AND deleted_at IS NULL ORDER BY position",
      requestId,
    )
    .map((row) => ({ ...row, answers: row.answers && JSON.parse(row.answers) }));

export function signerById(db: Db, requestId: string, id: string): SignerRow {
  const signer = signersOf(db, requestId).find((signer) => signer.id === id);
  if (!signer) throw refuse("NOT_FOUND", "This signer is no longer there.");
  return signer;
}

/**
 * Returns the next signer if they sign in order, otherwise all who haven't signed yet. Empty when the document is
 * closed.
 */
export function signersInTurn(request: RequestRow, signers: SignerRow[], now: string): SignerRow[] {
  if (!isOpen(request, now)) return [];
  const pending = signers.filter(({ status }) => status === "pending");
  return request.ordered ? pending.slice(0, 1) : pending;
}

export const isInTurn = (db: Db, { request_id, id }: SignerKey, now: string): boolean =>
  signersInTurn(requestById(db, request_id), signersOf(db, request_id), now).some(
    (signer) => signer.id === id,
  );

export const isOpen = ({ status, expires_at }: RequestRow, now: string): boolean =>
  status === "sent" && now < expires_at;

type EventDetails = Partial<Pick<SigningEvent, "who" | "ip" | "detail" | "signer_id">>;

export const addEvent = (
  tx: Tx,
  request_id: string,
  event: SigningEvent["event"],
  about: EventDetails = {},
): void => void insert(tx, "signing_events", { request_id, event, ...about });
