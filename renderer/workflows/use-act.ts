/** What the buttons of a row do, one at a time, with the notice of how it went. */
import { useState } from "react";
import { toast } from "sonner";
import { cleanErrorMessage } from "../ui/error-text.ts";

interface Words<Reply> {
  /** Where the failure has no words of its own. */
  failed: string;
  done?: string | ((reply: Reply) => string);
}

export function useAct(onDone: () => void) {
  const [isBusy, setBusy] = useState(false);
  /** Answers what came back, or nothing where it failed. */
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
