/** What the search offers besides records. */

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
  /** What choosing it does, besides closing the palette. */
  does: { open: string } | { create: CreateKind } | { toggle: "theme" };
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
          does: { open },
        },
      ]
    : [],
);

const action = (id: string, command: Omit<Command, "section" | "kind" | "id">): Command => ({
  section: "Actions",
  kind: "action",
  id,
  ...command,
});

export const COMMANDS: readonly Command[] = [
  ...JUMPS,
  ...RECORD_KINDS.flatMap(({ kind, create }) =>
    create ? [action(`new-${kind}`, { ...create, does: { create: kind } })] : [],
  ),
  action("new-invoice", {
    label: "New invoice…",
    icon: Receipt,
    does: { open: "/invoices/new" },
  }),
  action("new-quote", { label: "New quote…", icon: FileText, does: { open: "/quotes/new" } }),
  action("import", { label: "Import CSV…", icon: Upload, does: { open: "/contacts?import=1" } }),
  action("settings", { label: "Settings", icon: Settings, does: { open: "/settings" } }),
  action("theme", {
    label: "Toggle theme",
    icon: SunMoon,
    hint: shortcut("\\"),
    does: { toggle: "theme" },
  }),
];
