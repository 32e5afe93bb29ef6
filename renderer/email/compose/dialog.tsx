/**
 * Writes an email: a new one, a reply, or a stored draft. Render the dialog only while it is open:
 *
 *   {isWriting && (
 *     <ComposeEmailDialog open onClose={close} onSent={reload} keptAs="email ada@example.com" initialTo="ada@example.com" />
 *   )}
 */
import { CircleAlert, Mail } from "lucide-react";
import type { KeyboardEvent } from "react";
import { SetupNotice, useSetupCapabilities } from "../../dashboard/index.ts";
import { PlannedNote } from "../../records/messages/planned-note.tsx";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { Modal } from "../../ui/modal.tsx";
import { useFileDrop } from "../../ui/use-file-drop.ts";
import { AttachButton, AttachmentChips, attachPasted, DropOverlay } from "./attachments.tsx";
import { EmailFields } from "./email-fields.tsx";
import { FollowUpLine } from "./follow-up.tsx";
import type { KnownContact } from "./recipient.ts";
import { ScheduleButton } from "./schedule.tsx";
import { useSentCheck } from "./unsent-email.ts";
import { useCompose } from "./use-compose.ts";

export interface ComposeEmailDialogProps {
  open: boolean;
  onClose: () => void;
  /** Called after the email was sent, and whenever a draft was saved. */
  onSent: () => void;
  /** The name under which the unsent text is kept. Every email needs its own. */
  keptAs: string;
  /** Addresses separated by commas. */
  initialTo?: string;
  initialCc?: string;
  initialBcc?: string;
  initialSubject?: string;
  /** Its placeholders are filled in only for a draft. Otherwise the text quotes somebody else. */
  initialBody?: string;
  /** The attachments of a forwarded email. */
  initialAttachments?: readonly File[];
  /** The `message_id` of the email that this one replies to. */
  inReplyTo?: string | null;
  /** The time of the last answer that the user has seen. Later ones are shown before this email is sent. */
  answersSeenUntil?: string;
  /** The contact whose values fill the placeholders. */
  recipientContact?: KnownContact | null;
  /** The mailbox to send from. */
  accountId?: string | null;
  /** The id of the stored draft. It is deleted when the email is sent. */
  draftId?: string | null;
  draftFromEmail?: string | null;
  draftFromName?: string | null;
}

export const ComposeEmailDialog = (props: ComposeEmailDialogProps) =>
  props.open ? <OpenDialog {...props} /> : null;

function OpenDialog(props: ComposeEmailDialogProps) {
  const capabilities = useSetupCapabilities();
  const isChecked = useSentCheck(props.keptAs);
  if (capabilities?.email === false) {
    return (
      <Modal open onClose={props.onClose} title={titleOf(props)} icon={Mail}>
        <SetupNotice need="email" />
      </Modal>
    );
  }
  return isChecked && <ComposeForm {...props} />;
}

const titleOf = ({ inReplyTo }: ComposeEmailDialogProps) => (inReplyTo ? "Reply" : "New email");

function ComposeForm(props: ComposeEmailDialogProps) {
  const compose = useCompose(props);
  const { email, attachments, sendAt, busy } = compose;
  const drop = useFileDrop(attachments.add);
  const isSending = busy === "sending";
  const hasFileWarning = sendAt !== null && attachments.items.length > 0;
  const isBlank = (text: string) => text.trim() === "";
  const { to, subject, body } = email;
  const canSend = busy === null && ![to, subject, body].some(isBlank);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.repeat || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    if (canSend) compose.send();
  };

  const sendButton = (
    <PrimaryButton
      type="button"
      loading={isSending}
      loadingLabel={sendAt ? "Scheduling…" : "Sending…"}
      disabled={!canSend}
      onClick={compose.send}
    >
      {sendAt ? "Schedule" : props.inReplyTo ? "Send reply" : "Send"}
    </PrimaryButton>
  );
  const draftButton = (className?: string) => (
    <SecondaryButton
      title="Save it to Drafts and finish later"
      disabled={busy !== null || [to, subject, body].every(isBlank)}
      onClick={compose.saveDraft}
      className={className}
    >
      {busy === "saving" ? "Saving…" : compose.draftId ? "Update draft" : "Save draft"}
    </SecondaryButton>
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button does the same
    <div
      className="contents"
      {...drop.props}
      onPaste={attachPasted(attachments.add)}
      onKeyDown={onKeyDown}
    >
      <Modal
        open
        onClose={props.onClose}
        title={titleOf(props)}
        icon={Mail}
        size="wide"
        dismissable={!isSending}
        sheetPrimary={sendButton}
        footerStart={
          <div className="flex flex-wrap items-center gap-2">
            <AttachButton add={attachments.add} disabled={isSending} />
            <ScheduleButton value={sendAt} onChange={compose.setSendAt} disabled={isSending} />
            {draftButton("md:hidden")}
          </div>
        }
        footer={
          <>
            <SecondaryButton disabled={isSending} onClick={props.onClose}>
              Cancel
            </SecondaryButton>
            {draftButton()}
            {sendButton}
          </>
        }
      >
        <div className="flex flex-col gap-2">
          <EmailFields compose={compose} {...props} />
          {props.recipientContact?.id && !props.inReplyTo && (
            <FollowUpLine value={compose.followUp} onChange={compose.setFollowUp} />
          )}
          <div className="mt-1 flex flex-wrap items-center gap-x-4 gap-y-2">
            <AttachmentChips {...attachments} hasFileWarning={hasFileWarning} />
            {compose.sender?.canTrack && (
              <span
                title="Embeds a 1x1 image. Approximate — Gmail proxies and Apple Mail Privacy can mask the signal."
                className="ml-auto"
              >
                <Checkbox
                  checked={compose.tracksOpens}
                  onChange={compose.setTracksOpens}
                  label="Track if recipient opens this email"
                />
              </span>
            )}
          </div>
          {sendAt && !hasFileWarning && <PlannedNote />}
          {hasFileWarning && (
            <p className="sticky -bottom-5 z-1 -mb-5 flex items-center gap-2 bg-float py-2.5 text-small text-warning">
              <CircleAlert size={14} />
              Attachments are not supported on scheduled sends — remove them, or send now.
            </p>
          )}
        </div>
        {drop.isOver && <DropOverlay />}
      </Modal>
    </div>
  );
}
