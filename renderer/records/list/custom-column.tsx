/** Table columns for custom fields. */
import type { CustomField } from "../../../bridge/contract/tags.ts";
import { customFieldCellText, readCustomFieldValue } from "../custom-field-values.ts";
import { TextCell } from "./cells.tsx";
import type { TableColumn } from "./record-table.tsx";

const PREFIX = "cf:";

export const customFieldColumn = <Row extends object>(field: CustomField): TableColumn<Row> => ({
  key: PREFIX + field.field_key,
  label: field.label,
  width: 140,
  sortable: true,
  custom: true,
  render: (row) => (
    <TextCell>{customFieldCellText(field, readCustomFieldValue(row, field.field_key))}</TextCell>
  ),
});

/** The custom field of a column or sort key. Null for the list's own columns. */
export const customKeyOf = (key: string): string | null =>
  key.startsWith(PREFIX) ? key.slice(PREFIX.length) : null;
