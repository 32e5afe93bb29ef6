/** What is done to a document, one thing at a time. What went wrong stays on the page until the next try. */
import { useRef, useState } from "react";
import { toast } from "sonner";
import { cleanErrorMessage } from "../../ui/error-text.ts";

export interface Actions {
  /** The key of the one that runs. */
  running: string | null;
  problem: string | null;
  /** Answers whether it was done; `done` gives the words for that. */
  run: <T>(
    key: string,
    action: () => Promise<T>,
    done?: string | ((reply: T) => string | null),
  ) => Promise<boolean>;
}

export function useActions(reload: () => void): Actions {
  const [running, setRunning] = useState<string | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const isBusy = useRef(false);
  return {
    running,
    problem,
    async run(key, action, done) {
      if (isBusy.current) return false;
      isBusy.current = true;
      setRunning(key);
      setProblem(null);
      let isDone = true;
      try {
        const reply = await action();
        const words = typeof done === "function" ? done(reply) : done;
        if (words) toast.success(words);
      } catch (failure) {
        isDone = false;
        setProblem(cleanErrorMessage(failure, "That did not work"));
      }
      // Also after a failure: nobody knows whether an answer that was lost meant yes.
      reload();
      isBusy.current = false;
      setRunning(null);
      return isDone;
    },
  };
}
