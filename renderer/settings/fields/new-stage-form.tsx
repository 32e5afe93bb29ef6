/** Adds a stage at the end of a pipeline. */
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import { PrimaryButton } from "../../ui/button.tsx";
import { TextInput } from "../../ui/input.tsx";
import { findTagByName } from "../../ui/tags.ts";
import { type CountedStage, StageColourPicker } from "./stage-row.tsx";

const FIRST_COLOR = "#0EA5E9";

interface NewStageFormProps {
  /** Those of the same pipeline. */
  stages: readonly CountedStage[];
  onCreate: (fields: { name: string; color: string }) => Promise<boolean>;
}

export function NewStageForm({ stages, onCreate }: NewStageFormProps) {
  const [name, setName] = useState("");
  const [color, setColor] = useState(FIRST_COLOR);
  const [saving, setSaving] = useState(false);

  async function create(event: FormEvent) {
    event.preventDefault();
    if (!name.trim() || saving) return;
    if (findTagByName(stages, name)) {
      toast.error("A stage with that name already exists.");
      return;
    }
    setSaving(true);
    const created = await onCreate({ name: name.trim(), color });
    setSaving(false);
    if (!created) return;
    setName("");
    setColor(FIRST_COLOR);
  }

  return (
    <form onSubmit={create} className="flex flex-wrap items-center gap-3">
      <TextInput
        aria-label="New stage name"
        autoComplete="off"
        placeholder="New stage name…"
        value={name}
        onChange={({ target }) => setName(target.value)}
        className="min-w-48 flex-1 max-lg:basis-full"
      />
      <StageColourPicker value={color} onChange={setColor} />
      <PrimaryButton disabled={!name.trim()} loading={saving}>
        Add stage
      </PrimaryButton>
    </form>
  );
}
