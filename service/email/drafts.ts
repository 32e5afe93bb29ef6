/**
 * Drafts, which may be open on several computers. Whoever saves or sends one tells from what they began: another's words
 * aren't lost unseen, and nothing goes out twice.
 */
import type { DraftTexts, NewMessage } from "../../domain/api/email.ts";
import { keepOthersChanges } from "../ground/records/changes.ts";
import { refuse } from "../ground/refusal.ts";
import type { Tx } from "../ground/store/account.ts";
import { draftRecipients } from "./compose.ts";
import { type Outgoing, outgoingById } from "./outgoing.ts";

export function draftById(tx: Tx, id: string): Outgoing {
  const draft = outgoingById(tx, id);
  if (draft?.folder === "drafts") return draft;
  throw refuse(
    "DRAFT_GONE",
    "This draft was sent or deleted on another device. Press once more to go on with yours.",
  );
}

/** `next` is what it is to be; it counts as one text, whichever part was changed. */
export function keepOthersWords(
  draft: Outgoing,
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
  keepOthersChanges(stored, tidied(next), tidied(before));
}

const LISTS = ["to", "cc", "bcc"];

const tidied = (texts: Partial<DraftTexts>): Partial<DraftTexts> =>
  Object.fromEntries(
    Object.entries(texts).map(([name, text = ""]) => {
      const emails = () => draftRecipients(text).map(({ email }) => email);
      return [name, LISTS.includes(name) ? emails().join(", ") : text];
    }),
  );

/** In the transaction that sends it, so that nobody else does. It can come back until a server has taken the letter. */
export function takeDraft(tx: Tx, { id, before }: NonNullable<NewMessage["draft"]>): void {
  keepOthersWords(draftById(tx, id), before, before);
  tx.run("UPDATE email_messages SET deleted_at = ? WHERE id = ?", tx.now, id);
}

export function giveBackDraft(tx: Tx, id: string): void {
  tx.run("UPDATE email_messages SET deleted_at = NULL WHERE id = ? AND folder = 'drafts'", id);
}
