/** Keeps two colleagues from answering the same text differently. */
import { useRef } from "react";
import type { SmsMessage } from "../../../domain/api/texts.ts";
import { apiClient } from "../../api/client.ts";

const MAX_READ = 50;
const ANSWERED =
  "Another text has gone out to them meanwhile. Read it, then send yours if it still fits.";

export interface UnseenAnswers {
  /** Reads the conversation again, and rejects if a text has gone out that isn't among the shown ones. */
  assertNone: () => Promise<void>;
  /** The user's own texts don't count, because they may not be shown yet when the next one is sent. */
  ignore: (id: string) => void;
}

export function useUnseenAnswers(
  threadKey: string,
  shown: readonly Pick<SmsMessage, "id">[],
): UnseenAnswers {
  const own = useRef(new Set<string>());
  return {
    ignore: (id) => void own.current.add(id),
    async assertNone() {
      const known = new Set([...own.current, ...shown.map(({ id }) => id)]);
      const latest = await apiClient.sms.list({ threadKey, limit: MAX_READ });
      if (latest.some((text) => hasGoneOut(text) && !known.has(text.id))) throw new Error(ANSWERED);
    },
  };
}

const hasGoneOut = ({ direction, status, twilio_sid }: SmsMessage): boolean =>
  direction === "outbound" && (status === "sending" || twilio_sid !== null);
