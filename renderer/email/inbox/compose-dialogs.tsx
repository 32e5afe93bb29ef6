import { useState } from "react";
import { toast } from "sonner";
import type { EmailMessage, EmailThread } from "../../../bridge/contract/email.ts";
import { renameDraft } from "../../stores/drafts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { BulkEmailWizard } from "../bulk/wizard.tsx";
import { ComposeEmailDialog } from "../compose/dialog.tsx";
import {
  type ComposeOptions,
  draftOptions,
  forwardOptions,
  type ReplyMode,
  replyOptions,
} from "./compose-options.ts";

interface ComposeDialogsOptions {
  /** The user's addresses. */
  own: readonly string[];
  onSent: () => void;
  /** Called if a draft from the list no longer exists. */
  onMissing: () => void;
}

/** The name under which older versions kept an unsent reply. */
const formerName = ({ inReplyTo, initialTo, initialCc, initialSubject }: ComposeOptions) =>
  ["email", inReplyTo, initialTo, initialCc, initialSubject].filter(Boolean).join(" ");

export function useComposeDialogs({ own, onSent, onMissing }: ComposeDialogsOptions) {
  const [opened, setOpened] = useState<ComposeOptions | "bulk" | null>(null);
  const dialog = { open: true, onClose: () => setOpened(null), onSent };
  return {
    startNew: (mailbox: string) => setOpened({ keptAs: "email", accountId: mailbox || undefined }),
    startBulk: () => setOpened("bulk"),
    async reply(shown: readonly EmailMessage[], mode: ReplyMode) {
      if (mode !== "forward") {
        const options = replyOptions(shown, mode === "replyAll", own);
        renameDraft(formerName(options), options.keptAs);
        return setOpened(options);
      }
      try {
        setOpened(await forwardOptions(shown.at(-1) as EmailMessage));
      } catch (failure) {
        toast.error(cleanErrorMessage(failure));
      }
    },
    async openDraft({ thread_id, latest_message_id }: EmailThread) {
      try {
        setOpened(await draftOptions(thread_id, latest_message_id));
      } catch (failure) {
        toast.error(cleanErrorMessage(failure));
        onMissing();
      }
    },
    dialog:
      opened === "bulk" ? (
        <BulkEmailWizard {...dialog} />
      ) : (
        opened && <ComposeEmailDialog {...opened} {...dialog} />
      ),
  };
}
