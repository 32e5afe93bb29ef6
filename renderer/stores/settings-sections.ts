/**
 * The table of all settings sections, for links and menus. `app/settings-sections.ts` sets it when the window opens.
 */
import type { ComponentType } from "react";
import type { IconType, TileColour } from "../ui/icon.tsx";
import { searchFor } from "../ui/search.ts";

export interface SettingsSection {
  /** The part of the route after `/settings/`. */
  id: string;
  /** Use the same component for sections that share a page, so that the page keeps its state. */
  Section: ComponentType;
  /** The entry in the list. A section without one is opened from elsewhere. */
  entry?: SettingsEntry;
  /** The section whose entry is highlighted for this one. */
  within?: string;
  /** Uses the full width. */
  wide?: boolean;
  adminOnly?: boolean;
}

interface SettingsEntry {
  group: string;
  label: string;
  /** One line. The search looks here too. */
  blurb: string;
  /** What the page also has, by the words that people search for. They aren't shown. */
  words?: string;
  icon: IconType;
  tile: TileColour;
}

export type ListedSection = SettingsSection & { entry: SettingsEntry };

let table: readonly SettingsSection[] = [];

export const setSettingsSections = (sections: readonly SettingsSection[]): void => {
  table = sections;
};

export const settingsSections = (): readonly SettingsSection[] => table;

export interface SettingsGroup {
  title: string;
  sections: ListedSection[];
}

/** The sections that the user may open, filtered by the query. */
export function visibleSettingsGroups(isAdmin: boolean, query = ""): SettingsGroup[] {
  const matches = searchFor(query);
  const groups = new Map<string, ListedSection[]>();
  for (const section of table) {
    const { entry, adminOnly } = section;
    if (!entry || (adminOnly && !isAdmin)) continue;
    if (!matches([entry.label, entry.blurb, entry.words])) continue;
    groups.set(entry.group, [...(groups.get(entry.group) ?? []), { ...section, entry }]);
  }
  return [...groups].map(([title, sections]) => ({ title, sections }));
}
