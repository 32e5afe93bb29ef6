/** Turns log entries and notes into items of the timeline. */
import {
  Building2,
  CheckSquare,
  Clock,
  ConciergeBell,
  FileInput,
  Activity as Generic,
  Handshake,
  Mail,
  MessageCircle,
  Phone,
  Receipt,
  StickyNote,
  Tag,
  UserRound,
} from "lucide-react";
import type { ReactNode } from "react";
import type { ActivityEntry } from "../../../domain/api/tags.ts";
import type { Note } from "../../../domain/api/tasks.ts";
import { formatRelativeTime, parseTimestamp } from "../../ui/dates.ts";
import type { IconType } from "../../ui/icon.tsx";
import { describeActivity, detailsOf } from "../activity.ts";
import type { Details } from "../activity-details.ts";
import { agentRecording } from "../calls/transcript.tsx";

export type TimelineKind = "call" | "sms" | "email" | "note" | "money" | "other";

export interface TimelineItem {
  id: string;
  icon: IconType;
  tone?: "warning" | "success";
  /** Who did it. Shown before the title. */
  lead?: string;
  title: string;
  sub?: string;
  /** Shown after the title, such as a recording's play button. */
  extra?: ReactNode;
  actions?: ReactNode;
  kind: TimelineKind;
  when: string;
  /** Milliseconds, or 0 if unknown. */
  at: number;
}

const ENTITIES: Record<string, [icon: IconType, kind?: TimelineKind] | undefined> = {
  contact: [UserRound],
  company: [Building2],
  deal: [Handshake],
  task: [CheckSquare],
  sms: [MessageCircle, "sms"],
  email: [Mail, "email"],
  call: [Phone, "call"],
  tag: [Tag],
  invoice: [Receipt, "money"],
};

/** `them` is the contact's first name. */
export function timelineItems(entries: readonly ActivityEntry[], them?: string): TimelineItem[] {
  return (
    entries
      // Calls and notes have their own items, with more details.
      .filter(({ entity_type: type }) => type !== "call" && type !== "note")
      .map((entry) => timelineItem(entry, them))
  );
}

export const noteItem = ({ id, body, created_at }: Note): TimelineItem => ({
  id: `n:${id}`,
  icon: StickyNote,
  lead: "Note",
  title: body,
  when: formatRelativeTime(created_at),
  kind: "note",
  at: parseTimestamp(created_at) ?? 0,
});

export const newestFirst = (items: TimelineItem[]) => items.toSorted((a, b) => b.at - a.at);

function timelineItem(entry: ActivityEntry, them?: string): TimelineItem {
  const details = detailsOf(entry);
  const time = entry.occurred_at || entry.created_at;
  return {
    id: `a:${entry.id}`,
    extra: agentRecording(details),
    ...markOf(entry, details),
    ...(timelineEntryText(entry, details, them) ?? { title: describeActivity(entry) }),
    when: formatRelativeTime(time),
    at: parseTimestamp(time) ?? 0,
  };
}

function markOf({ entity_type, action }: ActivityEntry, details: Details) {
  const [icon = Generic, kind = "other"] = ENTITIES[entity_type] ?? [];
  const tone = { won: "success", lost: "warning" }[action] as TimelineItem["tone"];
  if (action === "time_logged") return { icon: Clock, kind };
  if (action === "form_submitted") return { icon: FileInput, kind };
  if (action === "ilvy_call") return { icon: ConciergeBell, kind: "call" as const };
  if (action === "sms_opted_out") return { icon: MessageCircle, kind, tone: "warning" as const };
  if (action === "sms_opted_in") return { icon: MessageCircle, kind, tone: "success" as const };
  if (action.startsWith("campaign_")) {
    const channel = details.channel === "sms" ? "sms" : "email";
    return { icon: channel === "sms" ? MessageCircle : Mail, kind: channel as TimelineKind, tone };
  }
  return { icon, kind, tone };
}

const MAX_PREVIEW_LENGTH = 140;

/** Who wrote what in a text or email. Null for other entries. */
function timelineEntryText(
  { entity_type, action }: Pick<ActivityEntry, "entity_type" | "action">,
  details: Details,
  them?: string,
): Pick<TimelineItem, "lead" | "title"> | null {
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  const name = them || text(details.contact_name) || "They";
  const preview = text(details.preview) || text(details.body);
  const cut =
    preview.length > MAX_PREVIEW_LENGTH ? `${preview.slice(0, MAX_PREVIEW_LENGTH - 1)}…` : preview;
  const subject = text(details.subject);
  const quote = cut && `"${cut}"`;
  const about = subject && `"${subject}"`;
  switch (`${entity_type}:${action}`) {
    case "sms:sent":
      return { lead: "You texted", title: quote };
    case "sms:received":
      return { lead: `${name} texted`, title: quote };
    case "email:sent":
      return { lead: "You emailed", title: about };
    case "email:received":
      return { lead: `${name} emailed`, title: about };
    default:
      return null;
  }
}
