/** The saved views of a list as chips. The first chip shows all records. */
import { Bookmark } from "lucide-react";
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import type { ListedView } from "../../../bridge/contract/tags.ts";
import { apiClient } from "../../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { ChipRemoveButton, FilterChip } from "../../ui/pill.tsx";
import { confirmDelete, toastDeleted } from "../confirm-delete.ts";

interface SavedViewsBarProps {
  allLabel: string;
  allCount?: number | string;
  views: readonly ListedView[];
  countFor: (view: ListedView) => number | undefined;
  activeId: string | null;
  onPick: (id: string | null) => void;
  canSave: boolean;
  onSave: (name: string) => Promise<void>;
  onDeleted: () => void;
}

export function SavedViewsBar(props: SavedViewsBarProps) {
  const { allLabel, allCount, views, countFor, activeId, onPick, canSave, onSave } = props;
  const [saving, setSaving] = useState(false);

  async function remove({ id, name }: ListedView) {
    const question = {
      title: `Delete the view "${name}"?`,
      body: "The records stay; only the saved filter goes.",
      confirmLabel: "Delete view",
    };
    if (!(await confirmDelete(question))) return;
    try {
      await apiClient.savedViews.delete(id);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not delete the view"));
      return;
    }
    toastDeleted(`Deleted "${name}".`, { kind: "saved_views", id }, props.onDeleted);
    props.onDeleted();
    if (id === activeId) onPick(null);
  }

  return (
    <>
      <FilterChip
        label={allLabel}
        count={allCount}
        active={activeId === null}
        onClick={() => onPick(null)}
      />
      {views.map((view) => (
        <span key={view.id} className="group relative inline-flex shrink-0">
          <FilterChip
            label={view.name}
            count={countFor(view)}
            dot={view.color ?? undefined}
            active={view.id === activeId}
            onClick={() => onPick(view.id)}
          />
          <ChipRemoveButton
            label={`Delete view ${view.name}`}
            onClick={() => remove(view)}
            className="absolute -top-1.5 -right-1.5 border border-edge bg-float text-second opacity-0 hover:text-danger focus-visible:opacity-100 group-hover:opacity-100"
          />
        </span>
      ))}
      {canSave && (
        <FilterChip
          dashed
          icon={Bookmark}
          label="Save view"
          title="Keep these filters as a view"
          onClick={() => setSaving(true)}
        />
      )}
      <SaveViewDialog open={saving} onClose={() => setSaving(false)} onSave={onSave} />
    </>
  );
}

interface SaveViewDialogProps {
  open: boolean;
  onClose: () => void;
  onSave: (name: string) => Promise<void>;
}

function SaveViewDialog({ open, onClose, onSave }: SaveViewDialogProps) {
  const [name, setName] = useState("");
  const [busy, setBusy] = useState(false);

  async function submit(event: FormEvent) {
    event.preventDefault();
    if (!name.trim() || busy) return;
    setBusy(true);
    try {
      await onSave(name.trim());
      onClose();
      setName("");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not save the view"));
    } finally {
      setBusy(false);
    }
  }

  return (
    <Modal
      open={open}
      onClose={onClose}
      size="confirm"
      icon={Bookmark}
      title="Save view"
      subtitle="These filters, one click away."
      footer={
        <>
          <SecondaryButton onClick={onClose}>Cancel</SecondaryButton>
          <PrimaryButton form="save-view" loading={busy}>
            Save view
          </PrimaryButton>
        </>
      }
    >
      <form id="save-view" onSubmit={submit}>
        <FormField label="Name" required>
          <TextInput
            value={name}
            placeholder="Warm leads"
            onChange={(event) => setName(event.target.value)}
          />
        </FormField>
      </form>
    </Modal>
  );
}
