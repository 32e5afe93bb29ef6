/** The list under the palette's field, from what is typed and what was found. */
import { foldText } from "../../../domain/text.ts";
import { useAppStore } from "../../stores/app.ts";
import { visibleSettingsGroups } from "../../stores/settings-sections.ts";
import type { IconType } from "../../ui/icon.tsx";
import type { RecordKind } from "../record-kinds.ts";
import { COMMANDS, type Command } from "./commands.ts";
import { type Answer, isWanted } from "./search.ts";

export interface PaletteEntry {
  section: string;
  kind: Command["kind"] | RecordKind["kind"];
  id: string;
  label: string;
  /** At the right end: a fact about the record, or the command's key. */
  note?: string;
  icon: IconType;
  does: Command["does"];
}

export function paletteEntries(query: string, { records }: Answer): PaletteEntry[] {
  const wanted = foldText(query);
  return [
    ...COMMANDS.filter(({ label }) => foldText(label).includes(wanted)).map(
      ({ hint, ...command }) => ({ ...command, note: hint }),
    ),
    ...records
      .filter(({ of, found }) => isWanted(of, found, query))
      .map(({ of: { section, kind, icon, page }, found: { id, name, note } }) => ({
        section,
        kind,
        id,
        label: name,
        note: note || undefined,
        icon,
        does: { open: page.replace(":id", id) },
      })),
    ...(wanted.length < SETTINGS_FROM ? [] : settingsFor(query)),
  ];
}

/** Letters. Fewer stand in nearly every setting. */
const SETTINGS_FROM = 3;

const settingsFor = (query: string): PaletteEntry[] =>
  visibleSettingsGroups(useAppStore.getState().isAdmin, query)
    .flatMap(({ sections }) => sections)
    .map(({ id, entry: { label, icon } }) => ({
      section: "Settings",
      kind: "nav",
      id: `settings/${id}`,
      label,
      icon,
      does: { open: `/settings/${id}` },
    }));
