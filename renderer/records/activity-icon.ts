/** The icon before an entry of the activity log, and its colour. */
import {
  Activity as ActivityMark,
  CircleCheck,
  Clock,
  ConciergeBell,
  FileInput,
  Handshake,
  Mail,
  Megaphone,
  MessageCircle,
  Phone,
  PhoneMissed,
  StickyNote,
  Tag,
} from "lucide-react";
import type { IconType } from "../ui/icon.tsx";
import type { Activity } from "./activity.ts";

export interface ActivityIcon {
  icon: IconType;
  /** A colour of the theme, as CSS. */
  color: string;
}

const mark = (icon: IconType, color: string): ActivityIcon => ({ icon, color: `var(--${color})` });

const other = mark(ActivityMark, "muted");
const quietDeal = mark(Handshake, "muted");
const deal = mark(Handshake, "accent-ink");
const message = mark(MessageCircle, "info");
const mail = mark(Mail, "info");
const failedMail = mark(Mail, "danger");
const call = mark(Phone, "info");

const ACTIVITY_ICONS: Readonly<Record<string, ActivityIcon | undefined>> = {
  "company:created": quietDeal,
  "company:updated": quietDeal,
  "company:deleted": quietDeal,
  "deal:created": deal,
  "deal:updated": deal,
  "deal:stage_moved": deal,
  "deal:won": mark(Handshake, "success"),
  "deal:lost": quietDeal,
  "deal:deleted": quietDeal,
  "task:created": mark(CircleCheck, "second"),
  "task:completed": mark(CircleCheck, "success"),
  "task:deleted": mark(CircleCheck, "muted"),
  "note:created": mark(StickyNote, "second"),
  "note:deleted": mark(StickyNote, "muted"),
  "sms:sent": message,
  "sms:received": message,
  "email:sent": mail,
  "email:received": mail,
  "call:placed": call,
  "call:received": call,
  "call:missed": mark(PhoneMissed, "danger"),
  "tag:tag_added": mark(Tag, "accent-ink"),
  "tag:tag_removed": mark(Tag, "muted"),
  "campaign:campaign_started": mark(Megaphone, "accent-ink"),
  "contact:ilvy_call": mark(ConciergeBell, "accent-ink"),
  "contact:sms_opted_out": mark(MessageCircle, "danger"),
  "contact:sms_opted_in": mark(MessageCircle, "success"),
  "invoice:reminder_sent": mail,
  "invoice:reminder_failed": failedMail,
  "invoice:reminder_stopped": failedMail,
  "invoice:receipt_failed": failedMail,
  "quote:receipt_failed": failedMail,
};

export function activityIcon({ entity_type, action }: Activity): ActivityIcon {
  if (action === "time_logged") return mark(Clock, "second");
  if (action === "form_submitted") return mark(FileInput, "accent-ink");
  return ACTIVITY_ICONS[`${entity_type}:${action}`] ?? other;
}
