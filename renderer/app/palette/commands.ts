import { FileText, Receipt, Settings, SunMoon, Upload } from "lucide-react";
import type { CreateKind } from "../../stores/create.ts";
import type { IconType } from "../../ui/icon.tsx";
import { shortcut } from "../../ui/shortcut.ts";
import { PAGES } from "../pages.ts";
import { RECORD_KINDS } from "../record-kinds.ts";

export interface Command {
  section: "Jump to" | "Actions";
  kind: "nav" | "action";
  id: string;
  label: string;
  hint?: string;
  icon: IconType;
  action: { open: string } | { create: CreateKind } | { toggle: "theme" };
}

const JUMPS = PAGES.flatMap(({ routes: [open], title = "", sidebar, jump }): Command[] =>
  sidebar && jump
    ? [
        {
          section: "Jump to",
          kind: "nav",
          id: open.slice(1),
          label: title,
          icon: sidebar.icon,
          ...jump,
          action: { open },
        },
      ]
    : [],
);

const toAction = (id: string, command: Omit<Command, "section" | "kind" | "id">): Command => ({
  section: "Actions",
  kind: "action",
  id,
  ...command,
});

export const COMMANDS: readonly Command[] = [
  ...JUMPS,
  ...RECORD_KINDS.flatMap(({ kind, create }) =>
    create ? [toAction(`new-${kind}`, { ...create, action: { create: kind } })] : [],
  ),
  toAction("new-invoice", {
    label: "New invoice…",
    icon: Receipt,
    action: { open: "/invoices/new" },
  }),
  toAction("new-quote", { label: "New quote…", icon: FileText, action: { open: "/quotes/new" } }),
  toAction("import", {
    label: "Import CSV…",
    icon: Upload,
    action: { open: "/contacts?import=1" },
  }),
  toAction("settings", { label: "Settings", icon: Settings, action: { open: "/settings" } }),
  toAction("theme", {
    label: "Toggle theme",
    icon: SunMoon,
    hint: shortcut("\\"),
    action: { toggle: "theme" },
  }),
];
