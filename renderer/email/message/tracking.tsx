import type { EmailMessage } from "../../../bridge/contract/email.ts";
import { parseTimestamp } from "../../ui/dates.ts";
import { StatusPill } from "../../ui/pill.tsx";

const TIME = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

export function formatMoment(stored: string | null): string {
  const time = parseTimestamp(stored);
  return time === null ? (stored ?? "") : TIME.format(time);
}

export function EmailTrackingBadge({ message }: { message: EmailMessage }) {
  if (message.direction === "inbound" || !message.track_opens) return null;
  const { open_count: opens = 0, click_count: clicks = 0 } = message;
  if (!opens && !clicks) return <StatusPill>Not opened yet</StatusPill>;
  return (
    <>
      <TrackingPill
        word="opened"
        count={opens}
        first={message.first_opened_at}
        last={message.last_opened_at}
      />
      <TrackingPill
        word="clicked"
        count={clicks}
        first={message.first_clicked_at}
        last={message.last_clicked_at}
      />
    </>
  );
}

interface TrackingPillProps {
  word: "opened" | "clicked";
  count: number;
  first: string | null;
  last: string | null;
}

function TrackingPill({ word, count, first, last }: TrackingPillProps) {
  if (!count) return null;
  const lastText = last && last !== first ? ` · last ${word} ${formatMoment(last)}` : "";
  return (
    <span title={`First ${word} ${formatMoment(first)}${lastText}`}>
      <StatusPill tone="success">
        {word === "opened" ? "Opened" : "Clicked"}
        {count > 1 && ` ${count}×`}
      </StatusPill>
    </span>
  );
}
