import { Sparkles } from "lucide-react";
import { WORKFLOW_TEMPLATES } from "../../../domain/workflows/templates.ts";
import { IconTile } from "../../ui/icon.tsx";
import { Modal } from "../../ui/modal.tsx";
import { ChoiceCard } from "../choice-card.tsx";

interface TemplatePickerProps {
  onPick: (id: string) => void;
  onClose: () => void;
}

export const WorkflowTemplatePicker = ({ onPick, onClose }: TemplatePickerProps) => (
  <Modal
    open
    size="wide"
    dismissOnClickOutside
    icon={Sparkles}
    title="Workflow templates"
    subtitle="Pick one to start — you can edit anything before saving."
    onClose={onClose}
    footerStart={
      <>
        Picking a template opens the editor with everything pre-filled — review the steps and fields
        with <strong>CHANGE-ME</strong> placeholders, then save. Workflows are active as soon as you
        save; toggle off any time from the list.
      </>
    }
  >
    <div className="flex flex-col gap-2">
      {WORKFLOW_TEMPLATES.map(({ id, name, tagline, description }) => (
        <ChoiceCard
          key={id}
          tile={<IconTile icon={Sparkles} size={32} colour="purple" />}
          title={name}
          about={
            <>
              <span className="mb-1 block text-body text-ink">{tagline}</span>
              {description}
            </>
          }
          onClick={() => onPick(id)}
        />
      ))}
    </div>
  </Modal>
);
