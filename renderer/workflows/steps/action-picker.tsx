import { Workflow } from "lucide-react";
import { ACTION_TYPES, type ActionType } from "../../../domain/workflows/actions.ts";
import { useAppStore } from "../../stores/app.ts";
import { IconTile } from "../../ui/icon.tsx";
import { Modal } from "../../ui/modal.tsx";
import { ChoiceCard, ChoiceGrid } from "../choice-card.tsx";
import { stepKind } from "./kinds.tsx";

interface ActionPickerProps {
  onPick: (type: ActionType) => void;
  onClose: () => void;
}

export function ActionPickerModal({ onPick, onClose }: ActionPickerProps) {
  const isAdmin = useAppStore((state) => state.isAdmin);
  return (
    <Modal
      open
      size="wide"
      dismissOnClickOutside
      icon={Workflow}
      title="Pick an action"
      subtitle="What should happen at this step?"
      onClose={onClose}
    >
      <ChoiceGrid>
        {ACTION_TYPES.filter((type) => isAdmin || type !== "ilvy_call").map((type) => {
          const { label, summary, tile } = stepKind(type);
          return (
            <ChoiceCard
              key={type}
              tile={<IconTile size={32} {...tile} />}
              title={label}
              about={summary}
              onClick={() => onPick(type)}
            />
          );
        })}
      </ChoiceGrid>
    </Modal>
  );
}
