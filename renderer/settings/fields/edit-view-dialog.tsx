/** The name and colour of a saved view. */
import { Bookmark } from "lucide-react";
import { type FormEvent, useId, useState } from "react";
import type { ListedView } from "../../../bridge/contract/tags.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { TagColourPicker } from "../../ui/tag-chip.tsx";
import { ACCENT_COLOR_VALUES } from "../../ui/tags.ts";

interface EditViewDialogProps {
  view: ListedView;
  onClose: () => void;
  /** Answers whether it was stored. */
  onSave: (fields: { name: string; color: string }) => Promise<boolean>;
}

export function EditViewDialog({ view, onClose, onSave }: EditViewDialogProps) {
  const [name, setName] = useState(view.name);
  const [color, setColor] = useState(view.color ?? (ACCENT_COLOR_VALUES[0] as string));
  const [saving, setSaving] = useState(false);
  const form = useId();

  async function submit(event: FormEvent) {
    event.preventDefault();
    if (!name.trim() || saving) return;
    setSaving(true);
    const stored = await onSave({ name: name.trim(), color });
    setSaving(false);
    if (stored) onClose();
  }

  return (
    <Modal
      open
      size="confirm"
      icon={Bookmark}
      title="Edit view"
      dismissable={!saving}
      onClose={onClose}
      footer={
        <>
          <SecondaryButton disabled={saving} onClick={onClose}>
            Cancel
          </SecondaryButton>
          <PrimaryButton form={form} disabled={!name.trim()} loading={saving}>
            Save changes
          </PrimaryButton>
        </>
      }
    >
      <form id={form} onSubmit={submit} className="flex flex-col gap-4">
        <FormField label="View name" required>
          <TextInput
            placeholder="e.g. Hot prospects"
            value={name}
            onChange={({ target }) => setName(target.value)}
          />
        </FormField>
        <FormField label="Color">
          <TagColourPicker value={color} onChange={setColor} word="color" />
        </FormField>
      </form>
    </Modal>
  );
}
