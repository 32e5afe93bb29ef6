/** What stands under every e-mail that a mailbox sends. */
import { useState } from "react";
import { toast } from "sonner";
import type { EmailAccount } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { useDraft } from "../../stores/drafts.ts";
import { Button } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { TextArea } from "../../ui/input.tsx";

interface SignatureEditorProps {
  account: EmailAccount;
  onSaved: () => void;
}

export function SignatureEditor({ account, onSaved }: SignatureEditorProps) {
  const stored = account.signature_html ?? "";
  const text = useDraft(`signature ${account.id}`, stored);
  const [isSaving, setSaving] = useState(false);
  const signature = text.value.trim();
  const hasChanged = signature !== stored.trim();

  async function save() {
    setSaving(true);
    try {
      await apiClient.email.setSignature({
        account_id: account.id,
        signature_html: signature || null,
        signature_text: plainSignature(signature) || null,
      });
      toast("Signature saved.");
      onSaved();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save signature."));
    } finally {
      setSaving(false);
    }
  }
  return (
    <section>
      <h4 className="font-semibold">Email signature</h4>
      <p className="mb-2 text-second">
        Auto-appended below every email you send. Plain text or simple HTML.
      </p>
      <TextArea
        rows={6}
        aria-label={`Signature of ${account.email}`}
        spellCheck={false}
        value={text.value}
        disabled={isSaving}
        placeholder={"— Ada Reyes\nReyes Joinery\nreyes-joinery.example.com"}
        onChange={({ target }) => text.set(target.value)}
        className="font-mono"
      />
      <div className="mt-2">
        <Button disabled={!hasChanged || isSaving} onClick={save}>
          {isSaving ? "Saving…" : hasChanged ? "Save signature" : "Saved"}
        </Button>
      </div>
    </section>
  );
}

const plainSignature = (html: string): string =>
  html
    .replace(/<br\s*\/?>/gi, "\n")
    .replace(/<[^>]*>/g, "")
    .trim();
