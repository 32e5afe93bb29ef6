/** Adds a number that is already on the connected Twilio account. */
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { readPhone } from "../../ui/phone.ts";

interface AddExistingNumberFormProps {
  onCancel: () => void;
  onAdded: () => void;
}

export function AddExistingNumberForm({ onCancel, onAdded }: AddExistingNumberFormProps) {
  const [phone, setPhone] = useState("");
  const [label, setLabel] = useState("");
  const [error, setError] = useState<string | null>(null);
  const [isAdding, setAdding] = useState(false);

  async function add(event: FormEvent) {
    event.preventDefault();
    const stored = readPhone(phone);
    if (!stored) return setError("Enter the whole number, such as +14155551234.");
    setAdding(true);
    try {
      await apiClient.twilio.numbers.add(stored, label.trim() || null);
      toast.success("Phone number added.");
      onAdded();
    } catch (failure) {
      setError(cleanErrorMessage(failure, "Failed to add number."));
      setAdding(false);
    }
  }
  return (
    <form onSubmit={add} className="mt-4 flex flex-wrap items-start gap-3">
      <FormField label="Phone number" error={error} className="w-60">
        <TextInput
          autoFocus
          type="tel"
          placeholder="+14155551234"
          value={phone}
          disabled={isAdding}
          onChange={(event) => {
            setPhone(event.target.value);
            setError(null);
          }}
        />
      </FormField>
      <FormField label="Label (optional)" className="w-50">
        <TextInput
          placeholder="e.g. Sales line"
          value={label}
          disabled={isAdding}
          onChange={(event) => setLabel(event.target.value)}
        />
      </FormField>
      <div className="flex gap-2 pt-5">
        <PrimaryButton loading={isAdding} loadingLabel="Verifying…" disabled={!phone.trim()}>
          Add
        </PrimaryButton>
        <SecondaryButton disabled={isAdding} onClick={onCancel}>
          Cancel
        </SecondaryButton>
      </div>
    </form>
  );
}
