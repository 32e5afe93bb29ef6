/**
 * The sections of the settings, as their page and whatever leads to one see them. The table itself stands in
 * `app/settings-sections.ts`, above all areas, and is handed down when the window opens.
 */
import type { ComponentType } from "react";
import type { IconType, TileColour } from "../ui/icon.tsx";

export interface SettingsSection {
  /** Its route is `/settings/` and this. */
  id: string;
  /** The same for sections that share a page: between them only the address changes. */
  Section: ComponentType;
  /** Its row in the list; without one it opens from elsewhere. */
  entry?: SettingsEntry;
  /** The section whose row stands for it in the list. */
  within?: string;
  /** Takes the whole width. */
  wide?: boolean;
  adminOnly?: boolean;
}

interface SettingsEntry {
  group: string;
  label: string;
  /** In a line, also searched. */
  blurb: string;
  icon: IconType;
  tile: TileColour;
}

export type ListedSection = SettingsSection & { entry: SettingsEntry };

let table: readonly SettingsSection[] = [];

export const setSettingsSections = (sections: readonly SettingsSection[]): void => {
  table = sections;
};

/** Those that can be opened. */
export const settingsSections = (): readonly SettingsSection[] => table;

export interface SettingsGroup {
  title: string;
  sections: ListedSection[];
}

/** The list, in its order, of what the user may open; narrowed to what holds the words, if any. */
export function visibleSettingsGroups(isAdmin: boolean, query = ""): SettingsGroup[] {
  const sought = query.trim().toLowerCase();
  const groups = new Map<string, ListedSection[]>();
  for (const section of table) {
    const { entry, adminOnly } = section;
    if (!entry || (adminOnly && !isAdmin)) continue;
    if (!`${entry.label}\n${entry.blurb}`.toLowerCase().includes(sought)) continue;
    groups.set(entry.group, [...(groups.get(entry.group) ?? []), { ...section, entry }]);
  }
  return [...groups].map(([title, sections]) => ({ title, sections }));
}
