import { Pencil, Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { CustomField } from "../../../bridge/contract/tags.ts";
import { fieldOptions } from "../../records/filter/model.ts";
import { type SaveFields, useFields } from "../../records/form/use-fields.ts";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { RowForm, RowFormButtons } from "../row-form.tsx";
import { RowTool, SettingsListRow } from "../sortable-list.tsx";
import { parseOptions } from "./new-custom-field-form.tsx";

interface FieldPatch {
  label: string;
  options: string[];
}

interface CustomFieldRowProps {
  field: CustomField;
  isEdited: boolean;
  onEdit: () => void;
  onClose: () => void;
  onSave: (save: SaveFields<FieldPatch>, options: string[]) => Promise<boolean>;
  onDelete: () => void;
}

export function CustomFieldRow(props: CustomFieldRowProps) {
  const { field, isEdited, onEdit, onClose, onSave, onDelete } = props;
  if (isEdited) return <CustomFieldEditForm field={field} onClose={onClose} onSave={onSave} />;
  return (
    <SettingsListRow
      count={<StatusPill>{field.field_type.replace(/^./, (c) => c.toUpperCase())}</StatusPill>}
      tools={
        <>
          <RowTool icon={Pencil} label="Edit label / options" onClick={onEdit} />
          <RowTool icon={Trash2} label="Delete" onClick={onDelete} />
        </>
      }
    >
      <span className="truncate font-semibold">{field.label}</span>
      <span className="truncate font-mono text-muted text-small">{field.field_key}</span>
    </SettingsListRow>
  );
}

type CustomFieldEditFormProps = Pick<CustomFieldRowProps, "field" | "onClose" | "onSave">;

function CustomFieldEditForm({ field, onClose, onSave }: CustomFieldEditFormProps) {
  const form = useFields<FieldPatch>({ label: field.label, options: fieldOptions(field) });
  const { label, options } = form.values;
  /** The options as typed, because the user may have begun an empty line. */
  const [typedOptions, setTypedOptions] = useState<string | null>(null);
  const isSelect = field.field_type === "select";

  function save() {
    if (!label.trim()) return false;
    if (typedOptions !== null && options.length === 0) {
      toast.error("Add at least one option.");
      return false;
    }
    return onSave(form.save, options);
  }

  return (
    <RowForm onSubmit={save} onClose={onClose}>
      <TextInput
        autoFocus
        aria-label="Field label"
        value={label}
        onChange={({ target }) => form.set({ label: target.value })}
        className="min-w-40 flex-1"
      />
      <span className="truncate font-mono text-muted text-small">key: {field.field_key}</span>
      <RowFormButtons disabled={!label.trim()} onCancel={onClose} />
      {isSelect && (
        <TextArea
          rows={3}
          aria-label="Options"
          placeholder="One option per line"
          value={typedOptions ?? options.join("\n")}
          onChange={({ target }) => {
            setTypedOptions(target.value);
            form.set({ options: parseOptions(target.value) });
          }}
        />
      )}
    </RowForm>
  );
}
