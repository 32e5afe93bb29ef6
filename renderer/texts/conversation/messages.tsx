import { useEffect, useRef } from "react";
import type { Contact } from "../../../domain/api/contacts.ts";
import type { SmsMessage } from "../../../domain/api/texts.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import type { Load } from "../../ui/use-load.ts";
import { MessageBubble } from "./bubble.tsx";
import { groupMessagesByDay } from "./days.ts";

export interface Conversation {
  texts: SmsMessage[];
  hasEarlier: boolean;
  contact: Contact | null;
}

interface MessagesProps {
  load: Load<Conversation>;
  onEarlier: () => void;
  onSendNow: (message: SmsMessage) => void;
}

export const NOTHING: Conversation = { texts: [], hasEarlier: false, contact: null };

export function Messages({ load, onEarlier, onSendNow }: MessagesProps) {
  const frame = useRef<HTMLDivElement>(null);
  const { texts, hasEarlier } = load.state === "loaded" ? load.value : NOTHING;
  const newest = texts.at(-1)?.id;

  useEffect(() => {
    if (newest) frame.current?.scrollTo({ top: 0, behavior: "smooth" });
  }, [newest]);

  if (load.state !== "loaded" || texts.length === 0) {
    const placeholder = { loading: "Loading…", failed: "", loaded: "No messages yet." }[load.state];
    return (
      <div className="flex flex-1 items-center justify-center text-muted">
        {load.state === "failed" ? (
          <FailureLine onRetry={load.reload} className="text-muted">
            The texts didn’t load ({load.error}).
          </FailureLine>
        ) : (
          placeholder
        )}
      </div>
    );
  }
  return (
    // `flex-col-reverse` starts at the bottom, and stays there while pictures load.
    <div ref={frame} className="flex min-h-0 flex-1 flex-col-reverse overflow-y-auto">
      <div className="shrink-0 grow pt-4 pb-5">
        {hasEarlier && (
          <button
            type="button"
            onClick={onEarlier}
            className="mx-auto block font-medium text-second hover:text-ink"
          >
            Show earlier texts
          </button>
        )}
        {groupMessagesByDay(texts).map(({ label, messages }) => (
          <section key={messages[0]?.id} aria-label={label} className="flex flex-col gap-3 pb-5">
            <h3 className="text-center text-muted text-small">{label}</h3>
            {messages.map((message) => (
              <MessageBubble key={message.id} message={message} onSendNow={onSendNow} />
            ))}
          </section>
        ))}
      </div>
    </div>
  );
}
