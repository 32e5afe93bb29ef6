/** Keeps two colleagues from answering the same email differently. */
import { useRef, useState } from "react";
import type { EmailAnswer } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { FormNotice } from "../../ui/form.tsx";

/** The emails from this window don't count, because the conversation may not show them yet. */
const sentHere = new Set<string>();

export const rememberSent = (id: string): void => void sentHere.add(id);

/** `seenUntil` is the time of the last answer that the user has seen. */
export function useUnseenAnswers(inReplyTo: string | null = null, seenUntil?: string) {
  const [answers, setAnswers] = useState<readonly EmailAnswer[]>([]);
  const seen = useRef(seenUntil);
  return {
    answers,
    /** Returns whether an answer has gone out that the user hasn't seen, and shows it. */
    async showNew(): Promise<boolean> {
      if (!inReplyTo) return false;
      const found = await apiClient.email.answersTo(inReplyTo, seen.current).catch(() => []);
      const unseen = found.filter(({ id }) => !sentHere.has(id));
      const latest = unseen.at(-1);
      if (!latest) return false;
      seen.current = latest.sent_at;
      setAnswers(unseen);
      return true;
    },
  };
}

export function UnseenAnswers({ answers }: { answers: readonly EmailAnswer[] }) {
  if (answers.length === 0) return null;
  return (
    <div ref={scrollHere}>
      <FormNotice tone="danger">
        An answer has gone out already. Read it, then send yours if it still fits.
        {answers.map(({ id, body_text }) => (
          <blockquote
            key={id}
            className="mt-2 max-h-40 overflow-y-auto whitespace-pre-wrap border-l-2 pl-3 text-second"
          >
            {body_text?.trim()}
          </blockquote>
        ))}
      </FormNotice>
    </div>
  );
}

const scrollHere = (notice: HTMLElement | null): void =>
  notice?.scrollIntoView({ block: "nearest" });
