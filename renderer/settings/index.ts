/** What the sections that other areas add to the settings are built with. */

export { TimeZonePicker } from "./preferences/time-zone-picker.tsx";
export { RowForm, RowFormButtons, RowFormWords } from "./row-form.tsx";
export { SaveBar } from "./save-bar.tsx";
export {
  inOrder,
  RowTool,
  SettingsListRow,
  SortableList,
} from "./sortable-list.tsx";
export { type Change, useSettingsData } from "./use-settings-data.tsx";
