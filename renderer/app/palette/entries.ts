import { foldText } from "../../../domain/text.ts";
import { useAppStore } from "../../stores/app.ts";
import { visibleSettingsGroups } from "../../stores/settings-sections.ts";
import type { IconType } from "../../ui/icon.tsx";
import type { RecordKind } from "../record-kinds.ts";
import { COMMANDS, type Command } from "./commands.ts";
import { matchesQuery, type SearchResult } from "./search.ts";

export interface PaletteEntry {
  section: string;
  kind: Command["kind"] | RecordKind["kind"];
  id: string;
  label: string;
  /** Shown at the right: a detail of the record, or the shortcut of the command. */
  note?: string;
  icon: IconType;
  action: Command["action"];
  /** True for commands, which come first whatever the search finds. */
  isCommand?: boolean;
}

/** `isLate`: the result belongs to an earlier query. */
export function paletteEntries(
  query: string,
  { records }: SearchResult,
  isLate = false,
): PaletteEntry[] {
  const text = foldText(query);
  return [
    ...COMMANDS.filter(({ label }) => foldText(label).includes(text)).map(
      ({ hint, ...command }) => ({ ...command, note: hint, isCommand: true }),
    ),
    ...records
      .filter(({ kind, hit }) => matchesQuery(kind, hit, query, isLate))
      .map(({ kind: { section, kind, icon, page }, hit: { id, name, note } }) => ({
        section,
        kind,
        id,
        label: name,
        note: note || undefined,
        icon,
        action: { open: page.replace(":id", id) },
      })),
    ...(text.length < MIN_QUERY_LENGTH ? [] : settingsFor(query)),
  ];
}

/** A shorter query would match nearly every setting. */
const MIN_QUERY_LENGTH = 3;

const settingsFor = (query: string): PaletteEntry[] =>
  visibleSettingsGroups(useAppStore.getState().isAdmin, query)
    .flatMap(({ sections }) => sections)
    .map(({ id, entry: { label, icon } }) => ({
      section: "Settings",
      kind: "nav",
      id: `settings/${id}`,
      label,
      icon,
      action: { open: `/settings/${id}` },
    }));
