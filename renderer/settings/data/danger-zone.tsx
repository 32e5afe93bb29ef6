import { Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { AccountDeletedReply } from "../../../domain/api/identity.ts";
import { apiClient } from "../../api/client.ts";
import { bridge } from "../../api/forward.ts";
import { thisSession } from "../../api/this-session.ts";
import { SIGN_OUT_EVENT } from "../../api/watch.ts";
import { useAppStore } from "../../stores/app.ts";
import { useRootStore } from "../../stores/window.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { DangerDialog } from "./danger-dialog.tsx";

const WORD = "DELETE";
/** Gives the user time to read the message. */
const SIGN_OUT_AFTER_MS = 1200;

export function DangerZone({ onReset }: { onReset: () => void }) {
  const [open, setOpen] = useState<"reset" | "delete" | null>(null);
  const [isDeleted, setDeleted] = useState(false);
  const close = () => setOpen(null);
  return (
    <section className="mt-8 border-line border-t pt-6">
      <h2 className="text-danger text-lead">Danger zone</h2>
      <p className="mt-1 text-second">
        This permanently deletes your records. It cannot be undone.
      </p>
      <SecondaryButton danger icon={Trash2} onClick={() => setOpen("reset")} className="mt-3">
        Reset to empty database
      </SecondaryButton>
      <p className="mt-6 text-second">
        <strong className="font-semibold text-ink">Delete my account.</strong> Closes the account
        and removes your data — contacts, messages, invoices, and the Google and email connections
        you set up. Your Twilio account and its phone numbers are not touched. There is no undo.
      </p>
      <SecondaryButton
        danger
        icon={Trash2}
        disabled={isDeleted}
        onClick={() => setOpen("delete")}
        className="mt-3"
      >
        Delete my account
      </SecondaryButton>
      {open === "reset" && (
        <ResetDialog
          onClose={close}
          onReset={() => {
            close();
            toast("Your records were deleted.");
            onReset();
          }}
        />
      )}
      {open === "delete" && (
        <DeleteAccountDialog
          onClose={close}
          onDeleted={({ left }) => {
            close();
            setDeleted(true);
            toast(DELETED_TEXT);
            if (left) signOutWithNote(left);
            else signOutSoon();
          }}
        />
      )}
    </section>
  );
}

const DELETED_TEXT = "Your account has been deleted.";

/** Shows the note on the sign-in screen, where it stays. It says what the user has to delete at other providers. */
function signOutWithNote(left: string): void {
  window.dispatchEvent(new Event(SIGN_OUT_EVENT));
  const signInPrefill = { code: "", email: null, message: `${DELETED_TEXT} ${left}` };
  useRootStore.setState({ signInPrefill });
}

function signOutSoon(): void {
  const isCurrent = thisSession();
  setTimeout(() => {
    // Another request may have ended the session already, and another user may have signed in.
    if (isCurrent()) window.dispatchEvent(new Event(SIGN_OUT_EVENT));
  }, SIGN_OUT_AFTER_MS);
}

const ResetDialog = ({ onReset, onClose }: { onReset: () => void; onClose: () => void }) => (
  <DangerDialog
    title="Reset to empty database?"
    name="Reset to empty database"
    word={WORD}
    button="Reset database"
    busyLabel="Resetting…"
    failed="Reset failed."
    run={async (proof) => {
      try {
        return await apiClient.db.reset(proof);
      } catch (failure) {
        console.error("[reset] failed:", failure);
        toast.error(`Reset failed: ${cleanErrorMessage(failure)}`, { duration: 10_000 });
        return null;
      }
    }}
    onDone={onReset}
    onClose={onClose}
  >
    <p>
      <strong className="font-semibold text-ink">Will delete:</strong> contacts, companies, deals,
      tasks, notes, tags, custom-field values, texts, email, calls, campaigns, workflows, invoices,
      quotes, documents, time entries, lead forms, booking links and voicemail drops.
    </p>
    <p>
      <strong className="font-semibold text-ink">Will keep:</strong> deal stages, saved views,
      custom-field definitions, templates, your email account and phone numbers, invoice settings
      and price list, and your do-not-contact list — people who asked you to stop stay opted out.
    </p>
    <p>This deletes the data on every device and cannot be undone.</p>
  </DangerDialog>
);

interface DeleteAccountDialogProps {
  onDeleted: (reply: AccountDeletedReply) => void;
  onClose: () => void;
}

function DeleteAccountDialog(props: DeleteAccountDialogProps) {
  const email = useAppStore(({ userEmail }) => userEmail);
  return (
    <DangerDialog
      title="Delete your account?"
      name="Delete your account"
      word={WORD}
      button="Delete my account"
      busyLabel="Deleting…"
      failed="Could not delete the account."
      proofFirst
      run={(proof) => bridge.auth.deleteAccount({ ...proof, confirm: WORD })}
      onDone={props.onDeleted}
      onClose={props.onClose}
    >
      <p>
        Everything goes: contacts, companies, deals, messages, calls and invoices, plus the Google
        Calendar and email connections you set up. Your Twilio account and its phone numbers are not
        touched. Export first if you want a copy. This cannot be undone.
      </p>
      <p className="wrap-anywhere">The account ends for everybody who signs in with {email}.</p>
    </DangerDialog>
  );
}
