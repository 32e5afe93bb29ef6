/** What the command palette offers besides records. */
import {
  Building2,
  Calendar,
  CalendarCheck,
  CircleCheck,
  Clock,
  FileText,
  Handshake,
  House,
  MessageCircle,
  SunMoon,
  Upload,
  UserPlus,
  UserRound,
  UsersRound,
} from "lucide-react";
import type { IconType } from "../../ui/icon.tsx";
import { CREATE_DIALOGS, type CreateKind } from "../later.ts";
import { pageExists } from "../routes.tsx";

export interface Command {
  section: "Jump to" | "Actions";
  kind: "nav" | "action";
  id: string;
  label: string;
  hint?: string;
  icon: IconType;
  /** What choosing it does, besides closing the palette. */
  does: { open: string } | { create: CreateKind } | { toggle: "theme" };
}

export const PALETTE_COMMANDS: readonly Command[] = [
  jump("dashboard", "Dashboard", House, "G D"),
  jump("contacts", "Contacts", UsersRound, "G C"),
  jump("deals", "Deals pipeline", Handshake, "G P"),
  jump("tasks", "Calendar", Calendar, "G T"),
  jump("bookings", "Bookings", CalendarCheck),
  jump("sms", "SMS", MessageCircle, "G S"),
  jump("time", "Time", Clock),
  jump("documents", "Documents", FileText),
  action("new-contact", "New contact…", UserPlus, { create: "contact" }, "C"),
  action("new-deal", "New deal…", Handshake, { create: "deal" }, "D"),
  action("new-task", "New task…", CircleCheck, { create: "task" }, "T"),
  action("import", "Import CSV…", Upload, { open: "/contacts?import=1" }),
  action("theme", "Toggle theme", SunMoon, { toggle: "theme" }, "⌘\\"),
];

export const RECORD_ICONS = {
  contact: UserRound,
  company: Building2,
  deal: Handshake,
  task: CircleCheck,
};

export function isCommandReady({ does }: Command): boolean {
  if ("open" in does) return pageExists(does.open);
  return !("create" in does) || CREATE_DIALOGS[does.create] !== null;
}

function jump(id: string, label: string, icon: IconType, hint?: string): Command {
  return { section: "Jump to", kind: "nav", id, label, icon, hint, does: { open: `/${id}` } };
}

function action(
  id: string,
  label: string,
  icon: IconType,
  does: Command["does"],
  hint?: string,
): Command {
  return { section: "Actions", kind: "action", id, label, icon, hint, does };
}
