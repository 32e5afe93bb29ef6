import { Trash2 } from "lucide-react";
import { useId, useState } from "react";
import { isOpen } from "../../records/pipelines.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { FormField } from "../../ui/form.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { Consequences } from "./consequences.tsx";
import type { CountedStage } from "./stage-row.tsx";

interface MoveDealsDialogProps {
  stage: CountedStage;
  deals: number;
  /** The other stages of the pipeline. */
  others: readonly CountedStage[];
  onCancel: () => void;
  onConfirm: (target: string) => Promise<void>;
}

export function MoveDealsDialog(props: MoveDealsDialogProps) {
  const { stage, deals, others, onCancel, onConfirm } = props;
  const [target, setTarget] = useState((others.find(isOpen) ?? others[0])?.id);
  const [moving, setMoving] = useState(false);
  const form = useId();

  return (
    <Modal
      open
      dismissOnClickOutside
      maxWidth={440}
      icon={Trash2}
      tone="danger"
      title={`Delete stage "${stage.name}"?`}
      onClose={onCancel}
      footer={
        <>
          <SecondaryButton onClick={onCancel}>Cancel</SecondaryButton>
          <PrimaryButton danger form={form} disabled={!target} loading={moving}>
            Move {deals.toLocaleString()} & Delete
          </PrimaryButton>
        </>
      }
    >
      <form
        id={form}
        onSubmit={async (event) => {
          event.preventDefault();
          if (!target) return;
          setMoving(true);
          await onConfirm(target);
          setMoving(false);
        }}
      >
        <p className="mb-4 text-second">
          {countOf(deals, "deal is", "deals are")} currently in this stage. Move{" "}
          {deals === 1 ? "it" : "them"} to another stage before deleting.
        </p>
        {target ? (
          <FormField label="Move deals to">
            <SelectInput value={target} onChange={(event) => setTarget(event.target.value)}>
              {others.map(({ id, name, is_won, is_lost }) => (
                <option key={id} value={id}>
                  {name}
                  {is_won ? " (Won)" : is_lost ? " (Lost)" : ""}
                </option>
              ))}
            </SelectInput>
          </FormField>
        ) : (
          <p className="text-danger">
            No other stages available to move deals into. Create another stage first, or delete the
            deals.
          </p>
        )}
        <div className="mt-4">
          <Consequences kind="deal_stages" ids={[stage.id]} next={target} />
        </div>
      </form>
    </Modal>
  );
}
