/** Records the answer to a quote that a customer gave by phone or in person. */
import { CircleCheck, CircleX } from "lucide-react";
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import type { Quote } from "../../../domain/api/billing/quotes.ts";
import { withCurrency } from "../../../domain/papers.ts";
import { apiClient } from "../../api/client.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { FormDialog } from "../../ui/form-dialog.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";

interface AnswerDialogProps {
  quote: Quote;
  answer: "accepted" | "declined";
  onClose: () => void;
  onSaved: () => void;
}

export function AnswerDialog({ quote, answer, onClose, onSaved }: AnswerDialogProps) {
  const { id, number, customer_name, total, deposit } = quote;
  const isYes = answer === "accepted";
  const [text, setText] = useState(isYes ? customer_name : "");
  const [isSaving, setSaving] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);

  async function save(event: FormEvent) {
    event.preventDefault();
    setSaving(true);
    setProblem(null);
    const { accept, decline } = apiClient.quotes;
    try {
      await (isYes ? accept : decline)(id, text.trim() || undefined);
      toast.success(`Marked ${answer}.`);
      onClose();
      onSaved();
    } catch (failure) {
      setProblem(cleanErrorMessage(failure, `Could not mark it ${answer}`));
      setSaving(false);
    }
  }

  return (
    <FormDialog
      icon={isYes ? CircleCheck : CircleX}
      title={`Mark this quote ${answer}`}
      about={[number, withCurrency(quote, total)]}
      submit={`Mark ${answer}`}
      isSaving={isSaving}
      problem={problem}
      onSubmit={save}
      onClose={onClose}
    >
      {isYes ? (
        <FormField
          label="Who said yes"
          hint="Recorded on the quote, e.g. “Dana Whitfield (by phone)”."
        >
          <TextInput
            maxLength={200}
            value={text}
            // Selects the name, so that the user can type the name of the person on the phone.
            onFocus={({ target }) => target.select()}
            onChange={({ target }) => setText(target.value)}
          />
        </FormField>
      ) : (
        <FormField
          label="Reason"
          hint="Optional. Worth a line — it is what you will want to know next time."
        >
          <TextArea
            rows={3}
            maxLength={1000}
            value={text}
            onChange={({ target }) => setText(target.value)}
          />
        </FormField>
      )}
      {isYes && deposit.minor > 0 && (
        <p className="text-second text-small">
          This quote asks for a {withCurrency(quote, deposit)} deposit. Marking it accepted by hand
          does not collect it — record it as a payment on the invoice once you have it.
        </p>
      )}
    </FormDialog>
  );
}
