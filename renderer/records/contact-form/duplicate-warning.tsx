/** Asks before a contact is created that may exist already. */
import { UsersRound } from "lucide-react";
import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { Modal } from "../../ui/modal.tsx";
import type { Duplicates } from "./use-contact-form.ts";

const SHARED = { email: "email", phone: "phone number", both: "phone number and email" };

/** Milliseconds. A click that comes sooner can't be an answer to the question. */
const MIN_READING_MS = 600;

interface DuplicateWarningProps {
  duplicates: Duplicates;
  onOpenExisting: (id: string) => void;
  onCreateAnyway: () => void;
  onCancel: () => void;
}

export function DuplicateWarning(props: DuplicateWarningProps) {
  const { duplicates, onOpenExisting, onCreateAnyway, onCancel } = props;
  const [shownAt] = useState(Date.now);
  const [match] = duplicates.contacts;
  if (!match) return null;
  const name = [match.first_name, match.last_name].filter(Boolean).join(" ");
  const others = duplicates.contacts.length - 1;
  return (
    <Modal
      open
      onClose={onCancel}
      size="confirm"
      icon={UsersRound}
      title="Possible duplicate"
      footer={
        <>
          <SecondaryButton onClick={onCancel}>Cancel</SecondaryButton>
          <SecondaryButton onClick={onCreateAnyway}>Create anyway</SecondaryButton>
          <PrimaryButton
            type="button"
            data-first-focus
            // A second press of Enter was meant for the form, and would discard it.
            onClick={() => Date.now() - shownAt > MIN_READING_MS && onOpenExisting(match.id)}
          >
            Open existing
          </PrimaryButton>
        </>
      }
    >
      <p>
        A contact with this {SHARED[duplicates.kind]} already exists:{" "}
        <strong className="font-semibold">{name}</strong>
        {match.email && ` · ${match.email}`}
        {others > 0 && ` and ${countOf(others, "other")}`}.
      </p>
      <p className="mt-2 text-second">
        Open the existing contact instead, or create a new one if this is actually a different
        person.
      </p>
    </Modal>
  );
}
