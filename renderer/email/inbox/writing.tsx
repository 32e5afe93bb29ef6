/** The dialogs for writing, as the inbox opens them: to one or to many, an answer, a forwarded letter or a draft. */
import { useState } from "react";
import { toast } from "sonner";
import type { EmailMessage, EmailThread } from "../../../bridge/contract/email.ts";
import { renameDraft } from "../../stores/drafts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { BulkEmailWizard } from "../bulk/wizard.tsx";
import { ComposeEmailDialog } from "../compose/dialog.tsx";
import { forward, type Letter, openDraft, type ReplyMode, replyTo } from "./letters.ts";

interface WritingOptions {
  /** The user's addresses. */
  own: readonly string[];
  onSent: () => void;
  /** A draft isn't where the list had it. */
  onMissing: () => void;
}

/** Answers that were begun before an update are kept by the email that they answer. */
const formerName = ({ inReplyTo, initialTo, initialCc, initialSubject }: Letter) =>
  ["email", inReplyTo, initialTo, initialCc, initialSubject].filter(Boolean).join(" ");

export function useWriting({ own, onSent, onMissing }: WritingOptions) {
  const [letter, setLetter] = useState<Letter | "to many" | null>(null);
  const dialog = { open: true, onClose: () => setLetter(null), onSent };
  return {
    startNew: (mailbox: string) => setLetter({ keptAs: "email", accountId: mailbox || undefined }),
    startBulk: () => setLetter("to many"),
    async answer(message: EmailMessage, mode: ReplyMode) {
      if (mode !== "forward") {
        const answer = replyTo(message, mode === "replyAll", own);
        renameDraft(formerName(answer), answer.keptAs);
        return setLetter(answer);
      }
      try {
        setLetter(await forward(message));
      } catch (failure) {
        toast.error(cleanErrorMessage(failure));
      }
    },
    async resume({ thread_id, latest_message_id }: EmailThread) {
      try {
        setLetter(await openDraft(thread_id, latest_message_id));
      } catch (failure) {
        toast.error(cleanErrorMessage(failure));
        onMissing();
      }
    },
    dialog:
      letter === "to many" ? (
        <BulkEmailWizard {...dialog} />
      ) : (
        letter && <ComposeEmailDialog {...letter} {...dialog} />
      ),
  };
}
