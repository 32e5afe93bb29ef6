import { expect, test } from "vitest";
import { setSettingsSections, visibleSettingsGroups } from "../stores/settings-sections.ts";
import { SETTINGS_SECTIONS } from "./settings-sections.ts";

test.each([
  ["forward", "Preferences"],
  ["call recording", "Preferences"],
  ["greeting", "Phone numbers"],
  ["missed call", "Phone numbers"],
  ["hours", "Frontdesk"],
  ["receptionist", "Frontdesk"],
  ["VAT", "Business details"],
  ["bank", "Invoicing"],
  ["webhook", "Connections"],
])("searching the settings for “%s” finds %s first", (query, label) => {
  setSettingsSections(SETTINGS_SECTIONS);
  const [group] = visibleSettingsGroups(false, query);
  expect(group?.sections[0]?.entry.label).toBe(label);
});
