import { CircleCheck, CircleX, Pencil, Trash2 } from "lucide-react";
import { useState } from "react";
import type { DealStageRecord } from "../../../domain/api/deals.ts";
import { changeFrom } from "../../../domain/changes.ts";
import { type SaveFields, useFields } from "../../records/form/use-fields.ts";
import { isOpen } from "../../records/pipelines.ts";
import { countOf } from "../../ui/counts.ts";
import { TextInput } from "../../ui/input.tsx";
import { ColourDot, StatusPill } from "../../ui/pill.tsx";
import { TagColourPicker } from "../../ui/tag-chip.tsx";
import { RowForm, RowFormButtons } from "../row-form.tsx";
import { RowTool, SettingsListRow } from "../sortable-list.tsx";

export type CountedStage = DealStageRecord & { deal_count: number };

const STAGE_COLORS = [
  "#94A3B8",
  "#0EA5E9",
  "#6366F1",
  "#A855F7",
  "#F59E0B",
  "#10B981",
  "#EF4444",
  "#EC4899",
];

interface StageColourPickerProps {
  value: string;
  onChange: (color: string) => void;
  size?: number;
}

export const StageColourPicker = (props: StageColourPickerProps) => (
  <TagColourPicker {...props} colours={STAGE_COLORS} word="color" />
);

type Update = (
  save: SaveFields<DealStageRecord>,
  messages: { done?: string; failed: string },
) => Promise<boolean>;

interface StageRowProps {
  stage: CountedStage;
  isEdited: boolean;
  onEdit: () => void;
  onClose: () => void;
  onUpdate: Update;
  onDelete: () => void;
}

export function StageRow(props: StageRowProps) {
  const { stage, isEdited, onEdit, onClose, onUpdate, onDelete } = props;
  if (isEdited) return <StageEditForm stage={stage} onClose={onClose} onSave={onUpdate} />;
  const { is_won, is_lost, probability } = stage;
  return (
    <SettingsListRow
      count={countOf(stage.deal_count, "deal")}
      tools={
        <>
          <RowTool
            icon={CircleCheck}
            label={is_won ? "Unmark as Won" : "Mark as Won stage"}
            onClick={() =>
              onUpdate((send) => send(changeFrom(stage, { is_won: is_won ? 0 : 1 })), {
                failed: 'Failed to update "Won" flag.',
              })
            }
            activeClass={is_won && "text-success!"}
          />
          <RowTool
            icon={CircleX}
            label={is_lost ? "Unmark as Lost" : "Mark as Lost stage"}
            onClick={() =>
              onUpdate((send) => send(changeFrom(stage, { is_lost: is_lost ? 0 : 1 })), {
                failed: 'Failed to update "Lost" flag.',
              })
            }
            activeClass={is_lost && "text-danger!"}
          />
          <RowTool icon={Pencil} label="Rename / change color" onClick={onEdit} />
          <RowTool icon={Trash2} label="Delete" onClick={onDelete} />
        </>
      }
    >
      <ColourDot color={stage.color} />
      <span className="truncate font-semibold">{stage.name}</span>
      {is_won === 1 && <StatusPill tone="success">Won</StatusPill>}
      {is_lost === 1 && <StatusPill tone="danger">Lost</StatusPill>}
      {isOpen(stage) && probability !== null && (
        <span title="Chance of winning" className="text-second">
          {probability}%
        </span>
      )}
    </SettingsListRow>
  );
}

interface StageEditFormProps {
  stage: CountedStage;
  onClose: () => void;
  onSave: Update;
}

function StageEditForm({ stage, onClose, onSave }: StageEditFormProps) {
  const { values, set, save } = useFields<DealStageRecord>(stage);
  const { name, color } = values;
  const [chance, setChance] = useState(stage.probability?.toString() ?? "");
  const isValidChance = /^(\d{1,2}|100)?$/.test(chance.trim());
  const isReady = name.trim() !== "" && isValidChance;
  const messages = { done: "Stage updated.", failed: "Failed to update stage." };

  return (
    <RowForm onSubmit={() => isReady && onSave(save, messages)} onClose={onClose}>
      <TextInput
        autoFocus
        aria-label="Name"
        value={name}
        onChange={({ target }) => set({ name: target.value })}
        className="min-w-40 flex-1"
      />
      <StageColourPicker value={color} onChange={(next) => set({ color: next })} size={14} />
      {isOpen(stage) && (
        // biome-ignore lint/a11y/noLabelWithoutControl: the field inside is the control
        <label
          title="Weights this stage's deals in the board's forecast"
          className="ml-auto flex items-center gap-2 text-second text-small"
        >
          Chance of winning
          <TextInput
            inputMode="numeric"
            placeholder="—"
            aria-invalid={!isValidChance || undefined}
            value={chance}
            onChange={({ target: { value } }) => {
              setChance(value);
              set({ probability: value.trim() ? Number(value) : null });
            }}
            className="w-14! text-right"
          />
          %
        </label>
      )}
      <RowFormButtons disabled={!isReady} onCancel={onClose} />
    </RowForm>
  );
}
