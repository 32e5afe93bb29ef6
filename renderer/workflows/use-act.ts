import { useState } from "react";
import { toast } from "sonner";
import { cleanErrorMessage } from "../ui/error-text.ts";

interface Words<Reply> {
  /** Shown if the error has no text of its own. */
  failed: string;
  done?: string | ((reply: Reply) => string);
}

export function useAct(onDone: () => void) {
  const [isBusy, setBusy] = useState(false);
  /** Returns the reply, or undefined after an error. */
  async function act<Reply>(work: () => Promise<Reply>, { failed, done }: Words<Reply>) {
    setBusy(true);
    try {
      const reply = await work();
      if (done) toast.success(typeof done === "string" ? done : done(reply));
      onDone();
      return reply;
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, failed));
    } finally {
      setBusy(false);
    }
  }
  return { isBusy, act };
}
