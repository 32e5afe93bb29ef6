/** Stores what a signer does, and starts what follows: the next invitation, or the signed copy. */
import { isDeepStrictEqual } from "node:util";
import type { SigningField } from "../../domain/api/documents.ts";
import { type JobHandler, schedule } from "../core/jobs/jobs.ts";
import { refuse } from "../core/refusal.ts";
import { accountDay } from "../core/settings/zone.ts";
import { type Tx, update } from "../core/store/account.ts";
import { actingAs } from "../core/store/acting.ts";
import { createOwnerTask, reasonOf } from "../tasks/owner-tasks.ts";
import { type Answers, readAnswers } from "./answers.ts";
import { cancelEmails, markSent } from "./email-outcomes.ts";
import { canInvite, prepareEmail } from "./emails.ts";
import { recordSignerEvent } from "./events.ts";
import { countFilledIn } from "./filled-in.ts";
import { withPresentEmail } from "./people.ts";
import {
  addEvent,
  findRequest,
  isInTurn,
  type RequestRow,
  requestById,
  type SignerKey,
  type SignerRow,
  signerById,
  signersOf,
} from "./rows.ts";
import { planSealing } from "./sealing.ts";

/**
 * Only the first view in the signer's turn counts. Opening the page again, or before the turn has
 * come, leaves no time, event or notice.
 */
export function markViewed(tx: Tx, { request_id, id }: SignerKey, ip: string): void {
  const signer = signerById(tx, request_id, id);
  if (signer.viewed_at || !isInTurn(tx, signer, tx.now)) return;
  update(tx, "signing_signers", id, { viewed_at: tx.now });
  markSent(tx, request_id);
  addEvent(tx, request_id, "viewed", { signer_id: id, who: signer.name, ip });
  recordSignerEvent(tx, "document.viewed", signer);
}

/** Refuses to sign if others have filled in something since the page was opened. */
export function assertNothingNew(tx: Tx, { id, request_id }: SignerKey, seen: number): void {
  // Somebody who isn't in turn passes without an error. The decision is left to `sign`, which
  // accepts an identical repeat and refuses the rest with a message that fits better.
  if (!isInTurn(tx, { id, request_id }, tx.now)) return;
  const filled = countFilledIn(requestById(tx, request_id), signersOf(tx, request_id));
  // Any difference counts, not just a higher number. If the page was opened at 3 and there are 4
  // now, signing is refused, and the reply carries the 4 so the page can catch up.
  if (filled === seen) return;
  const message = "Somebody else has filled in something meanwhile. Look through it, then sign.";
  throw refuse("CONFLICT", message, { filled });
}

/** Signing the same twice changes nothing. Other answers than the first time are refused. */
export function sign(tx: Tx, { request_id, id }: SignerKey, newAnswers: Answers, ip: string): void {
  const signer = signerById(tx, request_id, id);
  const request = requestById(tx, request_id);
  const fields = request.fields.filter(({ role }) => role === signer.role);
  // A function, so that the answers are read only when needed. Somebody out of turn is told so by
  // `assertTurn`, and not first sent to correct a field.
  const read = () => readAnswers(fields, newAnswers, { name: signer.name, today: accountDay(tx) });
  // Has to come before `assertTurn`. A browser that missed the first reply may send the same
  // again, and that should succeed although the signer's turn is over.
  if (signer.status === "signed") {
    // Dates are left out of the comparison because reading the answers takes in today's date, so a
    // repeat after midnight could differ without any change by the signer.
    const isSameAnswer = (field: SigningField, [was, is]: Answers[]) =>
      field.type === "date" || isDeepStrictEqual(was?.[field.id], is?.[field.id]);
    if (fields.every((field) => isSameAnswer(field, [signer.answers ?? {}, read()]))) return;
    const late = "You have signed this already, and your last change came too late for it.";
    throw refuse("CONFLICT", `${late} Open the link again to see where it stands.`);
  }
  assertTurn(tx, signer);
  const answers = read();
  const signed = { status: "signed", signed_at: tx.now, answers: JSON.stringify(answers) };
  update(tx, "signing_signers", id, signed);
  // Cancels only the emails to this signer. The others still have to sign, so theirs stay, unlike
  // in `decline`.
  cancelEmails(tx, "signer_id", id);
  addEvent(tx, request_id, "signed", { signer_id: id, who: signer.name, ip });

  // Read after the update above, so the present signer no longer counts as pending. When the last
  // of three signs, the list is empty and the request is completed.
  const pending = signersOf(tx, request_id).filter(({ status }) => status === "pending");
  if (pending.length === 0) {
    update(tx, "signing_requests", request_id, { status: "completed", completed_at: tx.now });
    planSealing(tx, request_id);
  } else if (request.ordered && pending[0]) {
    // The first pending signer is the next one, which relies on `signersOf` returning them in
    // signing order. Without an order there is nothing to do, since all were invited when the
    // document was sent.
    const payload = { id: pending[0].id, request_id } satisfies SignerKey;
    // The invitation is left to a job because preparing an email is asynchronous, which this
    // transaction can't wait for. The job is stored together with the signature, so the next turn
    // isn't lost if the service ends here.
    schedule(tx, { kind: "documents.invite", key: payload.id, dueAt: tx.now, payload });
  }
  recordSignerEvent(tx, "document.signed", signer);
}

export function decline(
  tx: Tx,
  { request_id, id }: SignerKey,
  reason: string | null,
  ip: string,
): void {
  const signer = signerById(tx, request_id, id);
  // Declining twice is accepted quietly and keeps the first time and reason. Like in `sign`, this
  // comes before the check of the turn.
  if (signer.status === "declined") return;
  assertTurn(tx, signer);
  const declined = { status: "declined", declined_at: tx.now, decline_reason: reason };
  update(tx, "signing_signers", id, declined);
  // One refusal ends the request for everybody, so the emails of all its signers are cancelled
  // below, not just those of the one who declined.
  update(tx, "signing_requests", request_id, { status: "declined" });
  addEvent(tx, request_id, "declined", { signer_id: id, who: signer.name, ip, detail: reason });
  cancelEmails(tx, "request_id", request_id);
  recordSignerEvent(tx, "document.declined", signer);
  // If the sender declines, no task is needed to tell the sender about it.
  if (signer.is_sender) return;
  const { title } = requestById(tx, request_id);
  // The task is created in the name of the signer, as a guest, because nobody from the account is
  // acting here.
  createOwnerTask(actingAs(tx, { kind: "guest", id, name: signer.name }), signer, {
    title: `${signer.name} declined to sign “${title}”`,
    notes: reasonOf(reason),
  });
}

export function assertTurn(tx: Tx, signer: SignerKey): void {
  if (isInTurn(tx, signer, tx.now)) return;
  throw refuse("CONFLICT", "This document can't be signed here at the moment.");
}

export const inviteJob: JobHandler<SignerKey> = {
  async run({ service, account, payload: { id, request_id } }) {
    const request = findRequest(account, request_id);
    if (!request || !canInvite(service)) return;
    // Takes the address as it is when the turn comes. It may have changed since the document was
    // sent, which can be weeks ago.
    const signer = withPresentEmail(account, signerById(account, request_id, id));
    const write = await prepareEmail(service, account, "invitation", request, signer);
    return (tx) => {
      // Checked again because the request may have gone, or the turn may have ended, while the
      // email was prepared. Then neither an email nor a task is written.
      if (!findRequest(tx, request_id) || !isInTurn(tx, signer, tx.now)) return;
      if (!write(tx)) reportFailedInvitation(tx, request, signer);
    };
  },
};

/** The next signer's turn comes while the owner may be away, so a task tells the owner that the invitation failed. */
const reportFailedInvitation = (tx: Tx, { title }: RequestRow, signer: SignerRow): void =>
  createOwnerTask(tx, signer, {
    title: `Ask ${signer.name} to sign “${title}”`,
    notes: `It is ${signer.name}'s turn, and the invitation couldn't be sent. The document's page says why.`,
  });
