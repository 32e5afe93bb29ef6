/**
 * Requests about the login. They tell of their failures in the reply, so a session that was ended elsewhere has to be
 * noticed here.
 */
import { useState } from "react";
import type { IpcResult } from "../../../bridge/result.ts";
import { routeApiFailure } from "../../api/watch.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

export interface RequestState {
  busy: boolean;
  /** Why the last one failed. */
  error: string | null;
  /** Answers the reply, or null after a failure. */
  ask: <Reply extends object>(work: () => Promise<IpcResult<Reply>>) => Promise<Reply | null>;
}

export function useRequest(): RequestState {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  return {
    busy,
    error,
    async ask(work) {
      setBusy(true);
      setError(null);
      try {
        return await replyOf(work());
      } catch (failure) {
        setError(cleanErrorMessage(failure));
        return null;
      } finally {
        setBusy(false);
      }
    },
  };
}

/** Throws what a reply tells of a failure. */
export async function replyOf<Reply extends object>(
  asked: Promise<IpcResult<Reply>>,
): Promise<Reply> {
  const reply = await asked;
  if (reply.ok) return reply;
  routeApiFailure(reply);
  throw reply;
}
