/** A button that runs `work`, and shows its progress and its error. */
import { type ReactNode, useState } from "react";
import { toast } from "sonner";
import { Button } from "../../../ui/button.tsx";
import { cleanErrorMessage } from "../../../ui/error-text.ts";

interface WorkButtonProps {
  work: () => Promise<void>;
  /** The label while `work` runs. */
  busy: string;
  /** Shown if the error has no message of its own. */
  failed: string;
  disabled?: boolean;
  children: ReactNode;
}

export function WorkButton({ work, busy, failed, disabled, children }: WorkButtonProps) {
  const [isBusy, setBusy] = useState(false);
  async function start() {
    setBusy(true);
    try {
      await work();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, failed));
    }
    setBusy(false);
  }
  return (
    <Button disabled={disabled || isBusy} onClick={start}>
      {isBusy ? busy : children}
    </Button>
  );
}
