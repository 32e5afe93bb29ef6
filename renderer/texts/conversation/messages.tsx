/** What was said, day by day, with the newest at the foot. */
import { useEffect, useRef } from "react";
import type { SmsMessage } from "../../../domain/api/texts.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import type { Load } from "../../ui/use-load.ts";
import { MessageBubble } from "./bubble.tsx";
import { groupMessagesByDay } from "./days.ts";

interface MessagesProps {
  /** One more than `most` where there are earlier ones. */
  texts: Load<SmsMessage[]>;
  most: number;
  onEarlier: () => void;
  onSendNow: (message: SmsMessage) => void;
}

export function Messages({ texts, most, onEarlier, onSendNow }: MessagesProps) {
  const frame = useRef<HTMLDivElement>(null);
  const all = texts.state === "there" ? texts.value : [];
  const newest = all.at(-1)?.id;

  useEffect(() => {
    if (newest) frame.current?.scrollTo({ top: 0, behavior: "smooth" });
  }, [newest]);

  if (texts.state !== "there" || all.length === 0) {
    const words = { loading: "Loading…", failed: "", there: "No messages yet." }[texts.state];
    return (
      <div className="flex flex-1 items-center justify-center text-muted">
        {texts.state === "failed" ? (
          <FailureLine onRetry={texts.reload} className="text-muted">
            The texts didn’t load ({texts.error}).
          </FailureLine>
        ) : (
          words
        )}
      </div>
    );
  }
  return (
    // Reversed, it begins at its end, and stays there while pictures take their places.
    <div ref={frame} className="flex min-h-0 flex-1 flex-col-reverse overflow-y-auto">
      <div className="shrink-0 grow pt-4 pb-5">
        {all.length > most && (
          <button
            type="button"
            onClick={onEarlier}
            className="mx-auto block font-medium text-second hover:text-ink"
          >
            Show earlier texts
          </button>
        )}
        {groupMessagesByDay(all.slice(-most)).map(({ label, messages }) => (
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
