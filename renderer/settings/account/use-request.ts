/** Requests about the account return their errors in the reply instead of throwing them. */
import { useState } from "react";
import type { IpcResult } from "../../../bridge/result.ts";
import { routeApiFailure } from "../../api/watch.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

export interface RequestState {
  busy: boolean;
  /** The error of the last request. */
  error: string | null;
  /** Returns the reply, or null after an error. */
  run: <Reply extends object>(work: () => Promise<IpcResult<Reply>>) => Promise<Reply | null>;
}

export function useRequest(): RequestState {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  return {
    busy,
    error,
    async run(work) {
      setBusy(true);
      setError(null);
      try {
        return await unwrapReply(work());
      } catch (failure) {
        setError(cleanErrorMessage(failure));
        return null;
      } finally {
        setBusy(false);
      }
    },
  };
}

/** Throws the error of a reply. If the session has ended, also opens the sign-in screen. */
export async function unwrapReply<Reply extends object>(
  request: Promise<IpcResult<Reply>>,
): Promise<Reply> {
  const reply = await request;
  if (reply.ok) return reply;
  routeApiFailure(reply);
  throw reply;
}
