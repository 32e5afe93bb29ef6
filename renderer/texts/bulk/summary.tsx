import type { ReactNode } from "react";
import { FromNumberPicker, senderNumber } from "../../records/messages/from-number.tsx";
import { PlannedNote } from "../../records/messages/planned-note.tsx";
import { usePhoneNumbers } from "../../records/messages/sms-status.ts";
import { countOf } from "../../ui/counts.ts";
import { DateTimeField } from "../../ui/date-time-field.tsx";
import { minutesFor, SMS_SEGMENT_COST_USD } from "./estimate.ts";

interface SendSummaryProps {
  rows: readonly (readonly [label: string, value: string])[];
  count: number;
  cost: string;
  fromId: string | null;
  onFrom: (id: string) => void;
  sendAt: string | null;
  onSendAt: (time: string | null) => void;
  onTimeUnclear: (isUnclear: boolean) => void;
}

export function SendSummary(props: SendSummaryProps) {
  const { rows, count, cost, fromId, onFrom, sendAt, onSendAt } = props;
  const numbers = usePhoneNumbers() ?? [];
  return (
    <>
      <h3 className="text-lead">Ready to send to {countOf(count, "contact")}</h3>
      <p className="mb-3 text-second">Messages send at ~1/sec to keep Twilio happy.</p>
      <dl>
        {rows.map(([label, value]) => (
          <Row key={label} label={label}>
            {value}
          </Row>
        ))}
        <Row label="From">
          <span className="-ml-2">
            <FromNumberPicker
              numbers={numbers}
              sender={senderNumber(numbers, fromId)}
              onChange={onFrom}
            />
          </span>
          {!fromId && numbers.length > 1 && (
            <span className="text-muted text-small">· or the number that a contact prefers</span>
          )}
        </Row>
        <Row label="Est. cost">
          {cost}{" "}
          <span className="text-muted text-small">
            · est. via Twilio standard ${SMS_SEGMENT_COST_USD}/seg
          </span>
        </Row>
        <Row label="Est. time">~{minutesFor(count)} min</Row>
        <Row label="When">
          <span className="w-60">
            <DateTimeField
              needsTime
              value={sendAt}
              min={new Date()}
              onChange={onSendAt}
              onUnclear={props.onTimeUnclear}
              aria-label="When"
              placeholder="Leave empty to send now"
            />
          </span>
        </Row>
      </dl>
      {sendAt && <PlannedNote />}
    </>
  );
}

export const Queueing = ({ count }: { count: number }) => (
  <div role="status">
    <h3 className="text-lead">Queueing {countOf(count, "message")}…</h3>
    <p className="text-second">Sending at ~1 message per second. Don't close this window.</p>
  </div>
);

const Row = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex min-h-10 items-center gap-3 border-line border-t py-1">
    <dt className="w-28 shrink-0 text-second">{label}</dt>
    <dd className="min-w-0 flex-1">{children}</dd>
  </div>
);
