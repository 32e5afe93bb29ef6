/** Only contacts are texted: who wrote without being one can become one here. */
import { UserPlus } from "lucide-react";
import { createRecord } from "../../stores/create.ts";
import { SecondaryButton } from "../../ui/button.tsx";

/** The service hands the conversation over to the new contact a moment later. */
const HANDED_OVER_MS = [300, 1_200, 3_000];

interface StrangerProps {
  phone: string;
  onAdded: () => void;
}

export function Stranger({ phone, onAdded }: StrangerProps) {
  function add() {
    createRecord("contact", {
      initialPhone: phone,
      onSaved() {
        for (const ms of HANDED_OVER_MS) setTimeout(onAdded, ms);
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
