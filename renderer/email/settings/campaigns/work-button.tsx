/** A button that tells how its own work goes. */
import { type ReactNode, useState } from "react";
import { toast } from "sonner";
import { Button } from "../../../ui/button.tsx";
import { cleanErrorMessage } from "../../../ui/error-text.ts";

interface WorkButtonProps {
  work: () => Promise<void>;
  /** What it says meanwhile. */
  busy: string;
  /** Where the failure has no words of its own. */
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
