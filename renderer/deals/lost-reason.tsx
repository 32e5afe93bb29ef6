/** Asks why a deal was lost. The dialog can open on any page. */
import { CircleX } from "lucide-react";
import { type FormEvent, useState } from "react";
import { createRoot } from "react-dom/client";
import { PrimaryButton, SecondaryButton } from "../ui/button.tsx";
import { TextInput } from "../ui/input.tsx";
import { Modal } from "../ui/modal.tsx";

/** Returns null if the user skips the question. */
export function askLostReason(initial = ""): Promise<string | null> {
  return new Promise((resolve) => {
    const container = document.body.appendChild(document.createElement("div"));
    const root = createRoot(container);
    const close = (reason: string | null) => {
      root.unmount();
      container.remove();
      resolve(reason);
    };
    root.render(<LostReasonPrompt initial={initial} onDone={close} />);
  });
}

interface LostReasonPromptProps {
  initial: string;
  onDone: (reason: string | null) => void;
}

function LostReasonPrompt({ initial, onDone }: LostReasonPromptProps) {
  const [reason, setReason] = useState(initial);
  const save = (event: FormEvent) => {
    event.preventDefault();
    onDone(reason.trim());
  };
  return (
    <Modal
      open
      onClose={() => onDone(null)}
      size="confirm"
      icon={CircleX}
      title="Why was it lost?"
      footer={
        <>
          <SecondaryButton onClick={() => onDone(null)}>Skip</SecondaryButton>
          <PrimaryButton form="lost-reason">Save</PrimaryButton>
        </>
      }
    >
      <form id="lost-reason" onSubmit={save} className="flex flex-col gap-3">
        <p className="text-second">
          Optional. It goes on the deal and its timeline, so later you can see what loses you work.
        </p>
        <TextInput
          aria-label="Reason"
          value={reason}
          maxLength={300}
          placeholder="e.g. Went with a cheaper quote"
          onChange={({ target }) => setReason(target.value)}
        />
      </form>
    </Modal>
  );
}
