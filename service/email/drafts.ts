/**
 * Changes and sends drafts, which may be open on several computers. Each request contains the texts that the user began
 * with, so that nobody overwrites another user's text unseen, and no draft is sent twice.
 */
import type { DraftTexts, NewMessage } from "../../domain/api/email.ts";
import { assertNoConflict } from "../core/records/changes.ts";
import { refuse } from "../core/refusal.ts";
import type { Tx } from "../core/store/account.ts";
import { draftRecipients } from "./compose.ts";
import { type OutgoingEmail, outgoingById } from "./outgoing.ts";

export function draftById(tx: Tx, id: string): OutgoingEmail {
  const draft = outgoingById(tx, id);
  if (draft?.folder === "drafts") return draft;
  throw refuse(
    "DRAFT_GONE",
    "This draft was sent or deleted on another device. Press once more to go on with yours.",
  );
}

/** Refuses if somebody else has changed the draft meanwhile. All its fields count as one text. */
export function assertDraftUnchanged(
  draft: OutgoingEmail,
  next: Partial<DraftTexts>,
  before: Partial<DraftTexts> = {},
): void {
  const { subject, body_text, to_json, cc_json, bcc_json } = draft;
  const list = (json: string) =>
    (JSON.parse(json) as { email: string }[]).map(({ email }) => email);
  const stored = {
    to: list(to_json).join(", "),
    cc: list(cc_json).join(", "),
    bcc: list(bcc_json).join(", "),
    subject,
    body_text,
  };
  assertNoConflict(stored, normalized(next), normalized(before));
}

const ADDRESS_FIELDS = ["to", "cc", "bcc"];

const normalized = (texts: Partial<DraftTexts>): Partial<DraftTexts> =>
  Object.fromEntries(
    Object.entries(texts).map(([name, text = ""]) => {
      const emails = () => draftRecipients(text).map(({ email }) => email);
      return [name, ADDRESS_FIELDS.includes(name) ? emails().join(", ") : text];
    }),
  );

/**
 * Call this in the transaction that sends the draft, so that nobody else sends it. `restoreDraft` restores it if no
 * server accepts the email.
 */
export function removeSentDraft(tx: Tx, { id, before }: NonNullable<NewMessage["draft"]>): void {
  assertDraftUnchanged(draftById(tx, id), before, before);
  tx.run("UPDATE email_messages SET deleted_at = ? WHERE id = ?", tx.now, id);
}

export function restoreDraft(tx: Tx, id: string): void {
  tx.run("UPDATE email_messages SET deleted_at = NULL WHERE id = ? AND folder = 'drafts'", id);
}
