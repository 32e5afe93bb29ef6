import { toast } from "sonner";
import type { EmailAccount } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { TheirChanges } from "../../records/form/their-changes.tsx";
import { useSharedForm } from "../../records/form/use-shared-form.ts";
import { Button } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { TextArea } from "../../ui/input.tsx";

interface SignatureEditorProps {
  account: EmailAccount;
  onSaved: () => void;
}

export function SignatureEditor({ account, onSaved }: SignatureEditorProps) {
  const { mailboxes, setSignature } = apiClient.email;
  const form = useSharedForm({
    name: `signature ${account.id}`,
    start: valuesOf(account),
    read: async () => valuesOf((await mailboxes()).find(({ id }) => id === account.id)),
  });
  const { isSaving } = form;
  const { text } = form.values;
  const hasChanged = text.trim() !== form.start.text.trim();

  async function save() {
    try {
      const saved = await form.save(
        signatureOf,
        (change) => setSignature({ account_id: account.id, ...change }),
        valuesOf,
      );
      if (saved) {
        toast("Signature saved.");
        onSaved();
      }
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save signature."));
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
        value={text}
        disabled={isSaving}
        placeholder={"— Ada Reyes\nReyes Joinery\nreyes-joinery.example.com"}
        onChange={({ target }) => form.set({ text: target.value })}
        className="font-mono"
      />
      <TheirChanges form={form} />
      <div className="mt-2">
        <Button disabled={!hasChanged || isSaving} onClick={save}>
          {isSaving ? "Saving…" : hasChanged ? "Save signature" : "Saved"}
        </Button>
      </div>
    </section>
  );
}

const valuesOf = (account?: EmailAccount) => ({ text: account?.signature_html ?? "" });

function signatureOf({ text }: ReturnType<typeof valuesOf>) {
  const signature = text.trim();
  return {
    signature_html: signature || null,
    signature_text: plainSignature(signature) || null,
  };
}

const plainSignature = (html: string): string =>
  html
    .replace(/<br\s*\/?>/gi, "\n")
    .replace(/<[^>]*>/g, "")
    .trim();
