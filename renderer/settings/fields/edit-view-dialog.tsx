import { Bookmark } from "lucide-react";
import { type FormEvent, useState } from "react";
import type { ListedView } from "../../../bridge/contract/tags.ts";
import { type SaveFields, useFields } from "../../records/form/use-fields.ts";
import { FormField } from "../../ui/form.tsx";
import { FormDialog } from "../../ui/form-dialog.tsx";
import { TextInput } from "../../ui/input.tsx";
import { TagColourPicker } from "../../ui/tag-chip.tsx";
import { ACCENT_COLOR_VALUES } from "../../ui/tags.ts";

/** The colour that is selected if a view has none. */
export const DEFAULT_VIEW_COLOR = ACCENT_COLOR_VALUES[0] as string;

interface EditViewDialogProps {
  view: ListedView;
  onClose: () => void;
  /** Returns true if the view was saved. */
  onSave: (save: SaveFields<Pick<ListedView, "name" | "color">>) => Promise<boolean>;
}

export function EditViewDialog({ view, onClose, onSave }: EditViewDialogProps) {
  const { values, set, save } = useFields<Pick<ListedView, "name" | "color">>(view);
  const { name, color } = values;
  const [saving, setSaving] = useState(false);

  async function submit(event: FormEvent) {
    event.preventDefault();
    if (!name.trim() || saving) return;
    setSaving(true);
    const stored = await onSave(save);
    setSaving(false);
    if (stored) onClose();
  }

  return (
    <FormDialog
      size="confirm"
      icon={Bookmark}
      title="Edit view"
      submit="Save changes"
      canSubmit={name.trim() !== ""}
      isSaving={saving}
      onSubmit={submit}
      onClose={onClose}
    >
      <FormField label="View name" required>
        <TextInput
          placeholder="e.g. Hot prospects"
          value={name}
          onChange={({ target }) => set({ name: target.value })}
        />
      </FormField>
      <FormField label="Color">
        <TagColourPicker
          value={color ?? DEFAULT_VIEW_COLOR}
          onChange={(next) => set({ color: next })}
          word="color"
        />
      </FormField>
    </FormDialog>
  );
}
