/** What other areas may import, to build their own sections of the settings. */

export { TimeZonePicker } from "./preferences/time-zone-picker.tsx";
export { RowForm, RowFormButtons, RowFormTextButtons } from "./row-form.tsx";
export { SaveBar } from "./save-bar.tsx";
export {
  RowTool,
  SettingsListRow,
  SortableList,
  withNewOrder,
} from "./sortable-list.tsx";
export { type Change, useSettingsData } from "./use-settings-data.tsx";
