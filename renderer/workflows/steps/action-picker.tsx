import type { ActionType } from "../../../domain/api/workflows.ts";
import { useAppStore } from "../../stores/app.ts";
import { IconTile } from "../../ui/icon.tsx";
import { Modal } from "../../ui/modal.tsx";
import { ChoiceCard, ChoiceGrid } from "../choice-card.tsx";
import { actionKind } from "../kinds.ts";

/** What people mostly want stands first. */
const ORDER: ActionType[] = [
  "send_email",
  "send_sms",
  "ilvy_call",
  "create_task",
  "apply_tag",
  "set_status",
  "create_note",
  "add_to_campaign",
  "create_deal",
  "move_deal_stage",
  "set_deal_value",
  "update_field",
  "set_custom_field",
  "remove_tag",
  "fire_webhook",
  "delay",
  "branch",
];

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
      title="Pick an action"
      subtitle="What should happen at this step?"
      onClose={onClose}
    >
      <ChoiceGrid>
        {ORDER.filter((type) => isAdmin || type !== "ilvy_call").map((type) => {
          const { label, summary, tile } = actionKind(type);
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
