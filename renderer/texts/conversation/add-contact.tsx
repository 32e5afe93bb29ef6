/** Lets the user add an unknown sender to the contacts, because only contacts can get messages. */
import { UserPlus } from "lucide-react";
import { createRecord } from "../../stores/create.ts";
import { SecondaryButton } from "../../ui/button.tsx";

/** The service moves the conversation to the new contact a moment after saving, so the page reloads several times. */
const RELOAD_AFTER_MS = [300, 1_200, 3_000];

interface AddContactPromptProps {
  phone: string;
  onAdded: () => void;
}

export function AddContactPrompt({ phone, onAdded }: AddContactPromptProps) {
  function add() {
    createRecord("contact", {
      initialPhone: phone,
      onSaved() {
        for (const ms of RELOAD_AFTER_MS) setTimeout(onAdded, ms);
      },
    });
  }
  return (
    <div className="flex items-center gap-3">
      <p className="mr-auto text-muted text-small">Add this number to your contacts to text it.</p>
      <SecondaryButton size="sm" icon={UserPlus} onClick={add}>
        Add to contacts
      </SecondaryButton>
    </div>
  );
}
