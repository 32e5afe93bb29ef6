/** The list under the palette's field, from what is typed and what was found. */
import { foldText } from "../../../domain/text.ts";
import { parseTimestamp } from "../../ui/dates.ts";
import type { IconType } from "../../ui/icon.tsx";
import { formatCents } from "../../ui/money.ts";
import { type Command, isCommandReady, PALETTE_COMMANDS, RECORD_ICONS } from "./commands.ts";
import type { Found } from "./search.ts";

export interface PaletteEntry {
  section: string;
  kind: Command["kind"] | keyof typeof RECORD_ICONS;
  id: string;
  label: string;
  /** At the right end: a fact about the record, or the command's key. */
  note?: string;
  icon: IconType;
  does: Command["does"];
}

export function paletteEntries(query: string, found: Found): PaletteEntry[] {
  const wanted = foldText(query);
  const matches = (label: string) => foldText(label).includes(wanted);
  return [
    ...PALETTE_COMMANDS.filter((command) => matches(command.label) && isCommandReady(command)).map(
      ({ hint, ...command }) => ({ ...command, note: hint }),
    ),
    ...found.contacts
      .map((contact) => ({ ...contact, name: `${contact.first_name} ${contact.last_name ?? ""}` }))
      .filter(({ name }) => matches(name))
      .map(({ id, name, company_name }) =>
        record("Contacts", "contact", id, name.trim(), `/contacts/${id}`, company_name),
      ),
    ...found.companies.map(({ id, name, city }) =>
      record("Companies", "company", id, name, `/companies/${id}`, city),
    ),
    ...found.deals
      .filter(({ title }) => matches(title))
      .map(({ id, title, value_cents }) =>
        record("Deals", "deal", id, title, "/deals", value_cents ? formatCents(value_cents) : null),
      ),
    ...found.tasks.map(({ id, title, due_at }) =>
      record("Tasks", "task", id, title, `/tasks/${id}`, shortDay(due_at)),
    ),
  ];
}

function record(
  section: string,
  kind: keyof typeof RECORD_ICONS,
  id: string,
  label: string,
  open: string,
  note?: string | null,
): PaletteEntry {
  return {
    section,
    kind,
    id,
    label,
    icon: RECORD_ICONS[kind],
    note: note || undefined,
    does: { open },
  };
}

function shortDay(stored: string | null): string | null {
  const time = parseTimestamp(stored);
  if (time === null) return null;
  return new Date(time).toLocaleDateString(undefined, { month: "short", day: "numeric" });
}
