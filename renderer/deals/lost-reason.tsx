/** Asks why a deal was lost, over whatever screen it happened on. */
import { CircleX } from "lucide-react";
import { type FormEvent, useState } from "react";
import { createRoot } from "react-dom/client";
import { PrimaryButton, SecondaryButton } from "../ui/button.tsx";
import { TextInput } from "../ui/input.tsx";
import { Modal } from "../ui/modal.tsx";

/** Null when the question was skipped. */
export function askLostReason(initial = ""): Promise<string | null> {
  return new Promise((answer) => {
    const place = document.body.appendChild(document.createElement("div"));
    const root = createRoot(place);
    const done = (reason: string | null) => {
      root.unmount();
      place.remove();
      answer(reason);
    };
    root.render(<LostReasonPrompt initial={initial} onDone={done} />);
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
