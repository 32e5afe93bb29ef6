/** Runs the actions of a document's page, one at a time. An error stays visible until the next action. */
import { useRef, useState } from "react";
import { toast } from "sonner";
import { cleanErrorMessage } from "../../ui/error-text.ts";

export interface Actions {
  /** The key of the running action. */
  running: string | null;
  problem: string | null;
  /** Returns whether it succeeded. `done` is the message to show then. */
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
      // Reload after a failure too: if only the reply was lost, the action may have succeeded.
      reload();
      isBusy.current = false;
      setRunning(null);
      return isDone;
    },
  };
}
