import type { FormEvent } from "react";
import { toast } from "sonner";
import { useAdding } from "../../records/form/use-adding.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { TextInput } from "../../ui/input.tsx";
import { findTagByName } from "../../ui/tags.ts";
import { type CountedStage, StageColourPicker } from "./stage-row.tsx";

const DEFAULT_COLOR = "#0EA5E9";

interface NewStageFormProps {
  stages: readonly CountedStage[];
  onCreate: (fields: { name: string; color: string }) => Promise<boolean>;
}

export function NewStageForm({ stages, onCreate }: NewStageFormProps) {
  const { values, set, add, isAdding } = useAdding({ name: "", color: DEFAULT_COLOR });
  const { name, color } = values;

  function create(event: FormEvent) {
    event.preventDefault();
    if (!name.trim()) return;
    if (findTagByName(stages, name)) {
      toast.error("A stage with that name already exists.");
      return;
    }
    void add(() => onCreate({ name: name.trim(), color }));
  }

  return (
    <form onSubmit={create} className="flex flex-wrap items-center gap-3">
      <TextInput
        aria-label="New stage name"
        autoComplete="off"
        placeholder="New stage name…"
        value={name}
        onChange={({ target }) => set({ name: target.value })}
        className="min-w-48 flex-1 max-lg:basis-full"
      />
      <StageColourPicker value={color} onChange={(next) => set({ color: next })} />
      <PrimaryButton disabled={!name.trim()} loading={isAdding}>
        Add stage
      </PrimaryButton>
    </form>
  );
}
