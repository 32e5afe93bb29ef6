import { CircleAlert, Clock } from "lucide-react";
import type { SmsMessage } from "../../../domain/api/texts.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { type BubbleLook, deliveryOf } from "./delivery.ts";
import { MessageMedia, parseMediaList } from "./media.tsx";

const LOOKS: Record<BubbleLook, string> = {
  theirs: "rounded-bl-sm border-transparent bg-fill",
  sent: "rounded-br-sm border-transparent bg-accent-soft",
  waiting: "rounded-br-sm border-edge",
  failed: "rounded-br-sm border-danger-edge",
  local: "rounded-br-sm border-edge border-dashed text-muted",
};

interface MessageBubbleProps {
  message: SmsMessage;
  onSendNow: (message: SmsMessage) => void;
}

export function MessageBubble({ message, onSendNow }: MessageBubbleProps) {
  const { look, line, reason, isLate } = deliveryOf(message);
  const ours = look !== "theirs";
  const media = parseMediaList(message.media_json);
  return (
    <div className={classes("flex flex-col gap-1", ours ? "items-end" : "items-start")}>
      {media.length > 0 && <MessageMedia messageId={message.id} items={media} ours={ours} />}
      {(message.body || look === "local") && (
        <div
          className={classes(
            "wrap-anywhere max-w-[min(480px,max(314px,60%))] whitespace-pre-wrap rounded-lg border px-3 py-1.5",
            LOOKS[look],
          )}
        >
          {message.body}
          {look === "local" && (
            <p className="mt-1 text-small text-warning">
              Not sent — add a phone number in Settings → Phone numbers
            </p>
          )}
        </div>
      )}
      <p
        title={reason}
        className={classes(
          "flex items-center gap-1.5 text-small",
          look === "failed" ? "text-danger" : "text-muted",
        )}
      >
        {look === "failed" && <CircleAlert size={12} />}
        {look === "waiting" && <Clock size={12} />}
        {line}
      </p>
      {isLate && (
        <div className="flex max-w-[min(480px,60%)] flex-col items-end gap-2 text-right text-second text-small">
          {reason}
          <SecondaryButton size="sm" onClick={() => onSendNow(message)}>
            Send now
          </SecondaryButton>
        </div>
      )}
    </div>
  );
}
