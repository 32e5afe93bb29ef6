import { useState } from "react";
import type { ActivityKind, AdminActivityEvent } from "../../domain/api/admin.ts";
import { Card, CardAction } from "../ui/card.tsx";
import { Checkbox } from "../ui/choice.tsx";
import { dateInWords, formatRelativeTime } from "../ui/dates.ts";
import { FailureLine } from "../ui/failure-line.tsx";
import { CardLoading } from "../ui/loading.tsx";
import { StatusPill, type Tone } from "../ui/pill.tsx";
import type { Load } from "../ui/use-load.ts";

const KINDS: Record<ActivityKind, [label: string, tone: Tone]> = {
  signup: ["signup", "info"],
  login: ["sign-in", "neutral"],
  sends: ["sends", "warning"],
  mailbox: ["mailbox", "warning"],
  api: ["5xx", "danger"],
  migration: ["tenant", "warning"],
  admin: ["admin", "neutral"],
};

interface ActivityFeedProps {
  load: Load<{ events: AdminActivityEvent[] }>;
  onPickEmail: (email: string) => void;
}

export function ActivityFeed({ load, onPickEmail }: ActivityFeedProps) {
  const [hidesSignIns, setHidesSignIns] = useState(false);
  const events = load.state === "loaded" ? load.value.events : [];
  const shown = events.filter(({ kind }) => !hidesSignIns || kind !== "login");
  return (
    <Card
      title="Recent activity"
      note={load.state === "loaded" ? `last ${events.length}` : undefined}
      action={
        <>
          <Checkbox label="Hide sign-ins" checked={hidesSignIns} onChange={setHidesSignIns} />
          <CardAction onClick={load.reload}>Refresh</CardAction>
        </>
      }
    >
      {load.state === "loading" && <CardLoading />}
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload} className="px-4 pb-4 text-danger">
          The activity didn’t load ({load.error}).
        </FailureLine>
      )}
      {load.state === "loaded" && shown.length === 0 && (
        <p className="border-line border-t px-4 py-6 text-center text-muted">
          Sign-ups, sign-ins and failures land here as they happen.
        </p>
      )}
      <ul className="max-h-115 overflow-y-auto">
        {shown.map((event) => (
          <ActivityRow key={event.id} event={event} onPickEmail={onPickEmail} />
        ))}
      </ul>
    </Card>
  );
}

interface ActivityRowProps {
  event: AdminActivityEvent;
  onPickEmail: (email: string) => void;
}

function ActivityRow({ event: { at, kind, text, email }, onPickEmail }: ActivityRowProps) {
  const [label, tone] = KINDS[kind];
  return (
    <li className="flex min-h-10 items-center gap-3 border-line border-t px-4 py-2 max-md:flex-wrap">
      <time
        title={dateInWords(at, { dateStyle: "full", timeStyle: "medium" })}
        className="w-28 shrink-0 text-muted text-small"
      >
        {formatRelativeTime(at)}
      </time>
      <span className="w-16 shrink-0">
        <StatusPill tone={tone}>{label}</StatusPill>
      </span>
      <span className="wrap-anywhere min-w-0 flex-1 max-md:basis-full">{text}</span>
      {email && (
        <button
          type="button"
          title="Show this user"
          onClick={() => onPickEmail(email)}
          className="max-w-60 truncate rounded-sm font-medium text-second hover:text-ink hover:underline"
        >
          {email}
        </button>
      )}
    </li>
  );
}
