/** What a signer does, and what follows: the next one's invitation, or the signed copy. */
import { isDeepStrictEqual } from "node:util";
import type { SigningField } from "../../domain/api/documents.ts";
import { findContact } from "../contacts/contacts.ts";
import { type JobHandler, schedule } from "../ground/jobs/jobs.ts";
import { refuse } from "../ground/refusal.ts";
import { accountDay } from "../ground/settings/zone.ts";
import { type Tx, update } from "../ground/store/account.ts";
import { createTask } from "../tasks/tasks.ts";
import { type Answers, readAnswers } from "./answers.ts";
import { countFilledIn } from "./filled.ts";
import { canInvite, letterTo } from "./letters.ts";
import { markSent, takeBackMails } from "./mailed.ts";
import { atPresentAddress } from "./people.ts";
import {
  findRequest,
  isInTurn,
  note,
  type RequestRow,
  requestById,
  type SignerKey,
  type SignerRow,
  signerById,
  signersOf,
} from "./rows.ts";
import { planSealing } from "./sealing.ts";
import { tellSigner } from "./told.ts";

export function noteSeen(tx: Tx, { request_id, id }: SignerKey, ip: string): void {
  const signer = signerById(tx, request_id, id);
  if (signer.viewed_at || !isInTurn(tx, signer, tx.now)) return;
  update(tx, "signing_signers", id, { viewed_at: tx.now });
  markSent(tx, request_id);
  note(tx, request_id, "viewed", { signer_id: id, who: signer.name, ip });
  tellSigner(tx, "document.viewed", signer);
}

/** Nobody signs what somebody else has filled in since the page was opened. */
export function assertSeen(tx: Tx, { id, request_id }: SignerKey, seen: number): void {
  if (!isInTurn(tx, { id, request_id }, tx.now)) return;
  const filled = countFilledIn(requestById(tx, request_id), signersOf(tx, request_id));
  if (filled === seen) return;
  const message = "Somebody else has filled in something meanwhile. Look through it, then sign.";
  throw refuse("CONFLICT", message, { filled });
}

/** A second press changes nothing, and says so to whom it matters. */
export function sign(tx: Tx, { request_id, id }: SignerKey, given: Answers, ip: string): void {
  const signer = signerById(tx, request_id, id);
  const request = requestById(tx, request_id);
  const fields = request.fields.filter(({ role }) => role === signer.role);
  const read = () => readAnswers(fields, given, { name: signer.name, today: accountDay(tx) });
  if (signer.status === "signed") {
    const same = (field: SigningField, [was, is]: Answers[]) =>
      field.type === "date" || isDeepStrictEqual(was?.[field.id], is?.[field.id]);
    if (fields.every((field) => same(field, [signer.answers ?? {}, read()]))) return;
    const late = "You have signed this already, and your last change came too late for it.";
    throw refuse("CONFLICT", `${late} Open the link again to see where it stands.`);
  }
  assertTurn(tx, signer);
  const answers = read();
  const signed = { status: "signed", signed_at: tx.now, answers: JSON.stringify(answers) };
  update(tx, "signing_signers", id, signed);
  takeBackMails(tx, "signer_id", id);
  note(tx, request_id, "signed", { signer_id: id, who: signer.name, ip });

  const left = signersOf(tx, request_id).filter(({ status }) => status === "pending");
  if (left.length === 0) {
    update(tx, "signing_requests", request_id, { status: "completed", completed_at: tx.now });
    planSealing(tx, request_id);
  } else if (request.ordered && left[0]) {
    const payload = { id: left[0].id, request_id } satisfies SignerKey;
    schedule(tx, { kind: "documents.invite", key: payload.id, dueAt: tx.now, payload });
  }
  tellSigner(tx, "document.signed", signer);
}

export function decline(
  tx: Tx,
  { request_id, id }: SignerKey,
  reason: string | null,
  ip: string,
): void {
  const signer = signerById(tx, request_id, id);
  if (signer.status === "declined") return;
  assertTurn(tx, signer);
  const declined = { status: "declined", declined_at: tx.now, decline_reason: reason };
  update(tx, "signing_signers", id, declined);
  update(tx, "signing_requests", request_id, { status: "declined" });
  note(tx, request_id, "declined", { signer_id: id, who: signer.name, ip, detail: reason });
  takeBackMails(tx, "request_id", request_id);
  tellSigner(tx, "document.declined", signer);
}

export function assertTurn(tx: Tx, signer: SignerKey): void {
  if (isInTurn(tx, signer, tx.now)) return;
  throw refuse("CONFLICT", "This document can't be signed here at the moment.");
}

export const inviteJob: JobHandler<SignerKey> = {
  async run({ service, account, payload: { id, request_id } }) {
    const request = findRequest(account, request_id);
    if (!request || !canInvite(service)) return;
    const signer = atPresentAddress(account, signerById(account, request_id, id));
    const write = await letterTo(service, account, "invitation", request, signer);
    return (tx) => {
      if (!findRequest(tx, request_id) || !isInTurn(tx, signer, tx.now)) return;
      if (!write(tx)) askOwner(tx, request, signer);
    };
  },
};

/** Nobody sits before it when the turn passes on. Why they got no mail stands in the document's history. */
function askOwner(tx: Tx, { title }: RequestRow, { name, contact_id }: SignerRow): void {
  createTask(tx, {
    title: `Ask ${name} to sign “${title}”`.slice(0, 1_000),
    notes: `It is ${name}'s turn, and the invitation couldn't be sent. The document's page says why.`,
    due_at: tx.now,
    contact_id: findContact(tx, contact_id)?.id,
  });
}
