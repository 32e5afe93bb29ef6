import { ChevronDown, ChevronUp, Pencil, Star, Trash2 } from "lucide-react";
import { useState } from "react";
import type { ContactStatusRecord } from "../../../domain/api/deals.ts";
import { changeFrom } from "../../../domain/changes.ts";
import { type SaveFields, useFields } from "../../records/form/use-fields.ts";
import { ContactStatusBadge } from "../../records/list/cells.tsx";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { TagColourPicker } from "../../ui/tag-chip.tsx";
import { RowForm, RowFormTextButtons } from "../row-form.tsx";
import { RowTool, SettingsListRow, toolClass } from "../sortable-list.tsx";
import { Consequences } from "./consequences.tsx";

const STATUS_COLORS = [
  "#0EA5E9",
  "#6366F1",
  "#10B981",
  "#F59E0B",
  "#EC4899",
  "#EF4444",
  "#8B5CF6",
  "#94A3B8",
];

interface StatusColourPickerProps {
  value: string;
  onChange: (color: string) => void;
  size?: number;
}

export const StatusColourPicker = (props: StatusColourPickerProps) => (
  <TagColourPicker {...props} colours={STATUS_COLORS} word="colour" />
);

type StatusFields = Pick<ContactStatusRecord, "name" | "color" | "is_default">;

/** The row shows `shown` at once, before the status is saved. */
export type UpdateStatus = (
  status: ContactStatusRecord,
  save: SaveFields<StatusFields>,
  shown: Partial<StatusFields>,
) => Promise<boolean>;

interface ContactStatusRowProps {
  status: ContactStatusRecord;
  others: readonly ContactStatusRecord[];
  isFirst: boolean;
  isLast: boolean;
  onMove: (step: 1 | -1) => void;
  onUpdate: UpdateStatus;
  onDelete: (moveTo?: string) => void;
}

export function ContactStatusRow(props: ContactStatusRowProps) {
  const { status, others, onUpdate } = props;
  const [mode, setMode] = useState<"view" | "edit" | "delete">("view");
  // Kept here and not in the form, so that typed text survives Escape and a failed save.
  const form = useFields<StatusFields>(status);
  const { name, color } = form.values;
  const starred = { is_default: !status.is_default };

  if (mode === "edit") {
    return (
      <StatusEditForm
        value={form.values}
        onChange={form.set}
        onClose={() => setMode("view")}
        onCancel={() => {
          form.reset();
          setMode("view");
        }}
        onSave={() => onUpdate(status, form.save, { name, color })}
      />
    );
  }
  if (mode === "delete") {
    return (
      <DeleteQuestion
        status={status}
        others={others}
        onCancel={() => setMode("view")}
        onDelete={props.onDelete}
      />
    );
  }
  return (
    <>
      <span className="absolute left-1 flex flex-col">
        <MoveButton {...props} step={-1} />
        <MoveButton {...props} step={1} />
      </span>
      <SettingsListRow
        count={countOf(status.contact_count ?? 0, "contact")}
        tools={
          <>
            <RowTool
              icon={Star}
              label={
                status.is_default
                  ? "New contacts get this status (click to stop)"
                  : "Make this the status new contacts get"
              }
              onClick={() => onUpdate(status, (send) => send(changeFrom(status, starred)), starred)}
              activeClass={status.is_default && "text-accent-ink! [&_svg]:fill-current"}
            />
            <RowTool icon={Pencil} label="Rename or recolour" onClick={() => setMode("edit")} />
            <RowTool icon={Trash2} label="Delete status" onClick={() => setMode("delete")} />
          </>
        }
      >
        <ContactStatusBadge status={status} pill />
        {status.is_default && (
          <span className="truncate text-muted text-small">default for new contacts</span>
        )}
      </SettingsListRow>
    </>
  );
}

function MoveButton({ step, isFirst, isLast, onMove }: ContactStatusRowProps & { step: 1 | -1 }) {
  const Icon = step < 0 ? ChevronUp : ChevronDown;
  return (
    <button
      type="button"
      aria-label={step < 0 ? "Move up" : "Move down"}
      disabled={step < 0 ? isFirst : isLast}
      onClick={() => onMove(step)}
      className={`flex h-4.5 w-5 items-center justify-center rounded-sm text-second hover:bg-fill disabled:text-edge-strong ${toolClass}`}
    >
      <Icon size={13} />
    </button>
  );
}

interface StatusEditFormProps {
  value: { name: string; color: string };
  onChange: (change: { name?: string; color?: string }) => void;
  onClose: () => void;
  onCancel: () => void;
  onSave: () => void;
}

function StatusEditForm({ value, onChange, onClose, onCancel, onSave }: StatusEditFormProps) {
  const hasName = value.name.trim() !== "";
  /** Closes the form without waiting until the status is saved. */
  function save() {
    if (hasName) onSave();
    return hasName;
  }
  return (
    <RowForm onSubmit={save} onClose={onClose}>
      <TextInput
        autoFocus
        aria-label="Name"
        maxLength={60}
        value={value.name}
        onChange={({ target }) => onChange({ name: target.value })}
        className="min-w-40 flex-1"
      />
      <StatusColourPicker value={value.color} onChange={(color) => onChange({ color })} size={14} />
      <RowFormTextButtons disabled={!hasName} onCancel={onCancel} />
    </RowForm>
  );
}

interface DeleteQuestionProps {
  status: ContactStatusRecord;
  others: readonly ContactStatusRecord[];
  onCancel: () => void;
  onDelete: (moveTo?: string) => void;
}

const NO_STATUS = "none";

function DeleteQuestion({ status, others, onCancel, onDelete }: DeleteQuestionProps) {
  const [target, setTarget] = useState(others[0]?.id ?? NO_STATUS);
  const contacts = status.contact_count ?? 0;
  function submit() {
    onDelete(contacts > 0 ? target : undefined);
    return true;
  }
  return (
    <RowForm onSubmit={submit} onClose={onCancel}>
      <span className="min-w-0 flex-1">
        Delete <strong>{status.name}</strong>?
        {contacts > 0 && ` ${countOf(contacts, "contact has", "contacts have")} it — move them to:`}
      </span>
      {contacts > 0 && (
        <SelectInput
          aria-label="Move contacts to"
          value={target}
          onChange={(event) => setTarget(event.target.value)}
          className="max-w-44"
        >
          {others.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
          <option value={NO_STATUS}>No status</option>
        </SelectInput>
      )}
      <span className="flex gap-2">
        <SecondaryButton autoFocus size="sm" onClick={onCancel}>
          Cancel
        </SecondaryButton>
        <PrimaryButton size="sm">Delete</PrimaryButton>
      </span>
      <Consequences
        kind="contact_statuses"
        ids={[status.id]}
        next={contacts > 0 && target !== NO_STATUS ? target : undefined}
      />
    </RowForm>
  );
}
