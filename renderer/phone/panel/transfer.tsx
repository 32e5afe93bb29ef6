import { useState } from "react";
import { PrimaryButton } from "../../ui/button.tsx";
import { TextInput } from "../../ui/input.tsx";
import { transferCall } from "../softphone/calls.ts";

interface TransferFormProps {
  isBusy: boolean;
  run: (work: () => Promise<void>, done: string, failed: string) => Promise<void>;
}

export function TransferForm({ isBusy, run }: TransferFormProps) {
  const [number, setNumber] = useState("");
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        void run(
          () => transferCall(number.trim()),
          "Transferred. Your side of the call has ended.",
          "Could not transfer the call.",
        );
      }}
    >
      <div className="flex gap-2">
        <TextInput
          autoFocus
          type="tel"
          aria-label="Number to transfer to"
          placeholder="Number to transfer to"
          value={number}
          onChange={({ target }) => setNumber(target.value)}
        />
        <PrimaryButton disabled={!number.trim()} loading={isBusy} loadingLabel="Transferring…">
          Transfer
        </PrimaryButton>
      </div>
      <p className="mt-1.5 text-muted text-small">
        They're connected to that number and your side of the call ends.
      </p>
    </form>
  );
}
