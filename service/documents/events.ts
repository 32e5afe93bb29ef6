/** Publishes what happens to a document, in the activity log and as an event. */
import type { SigningRequest } from "../../domain/api/documents.ts";
import type { DocumentEvent } from "../../domain/events.ts";
import type { Tx } from "../core/store/account.ts";
import { actingAs } from "../core/store/acting.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";
import { type RequestRow, requestById, type SignerRow, signersOf } from "./rows.ts";

export function toSigningRequest(request: RequestRow, signers: SignerRow[]): SigningRequest {
  const { id, title, status, sent_at, completed_at } = request;
  return {
    id,
    title,
    status,
    signer_names: signers.map(({ name }) => name).join(", "),
    sent_at,
    completed_at,
    signed_count: signers.filter((signer) => signer.status === "signed").length,
    signer_count: signers.length,
  };
}

export function recordDocumentEvent(
  tx: Tx,
  event: "document.sent" | "document.completed" | "document.voided",
  id: string,
): void {
  const payload = documentPayload(tx, id);
  const { title, contact_id, signer_names } = payload;
  const metadata = { title, contact_id, signer_name: signer_names };
  recordChange(tx, {
    entity: "document",
    id,
    action: event.replace(".", "_"),
    metadata,
    event,
    payload,
  });
}

export function recordSignerEvent(
  tx: Tx,
  event: "document.viewed" | "document.signed" | "document.declined",
  signer: SignerRow,
): void {
  const { id, name, email, role_label, contact_id, request_id } = signer;
  // The reason was stored after `signer` was read.
  const { decline_reason } = signersOf(tx, request_id).find((signer) => signer.id === id) ?? signer;
  const payload = {
    ...documentPayload(tx, request_id),
    contact_id,
    signer: { id, name, email, role_label, decline_reason },
  };
  const metadata = { title: payload.title, contact_id, signer_name: name };
  const by = { kind: "guest", id, name } as const;
  const action = event.replace(".", "_");
  const activity = { entity: "document", id: request_id, action, metadata, event, payload };
  recordChange(actingAs(tx, by), activity);
}

export function documentPayload(db: Db, id: string): DocumentEvent {
  const request = requestById(db, id);
  const signers = signersOf(db, id);
  const contact_id = signers.find((signer) => signer.contact_id)?.contact_id ?? null;
  return { ...toSigningRequest(request, signers), template_id: request.template_id, contact_id };
}
