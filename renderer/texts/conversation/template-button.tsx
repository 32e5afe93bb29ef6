import { FileText } from "lucide-react";
import { useState } from "react";
import { flushSync } from "react-dom";
import type { SmsTemplate } from "../../../bridge/contract/texts.ts";
import { apiClient } from "../../api/client.ts";
import { ToolButton } from "../../records/messages/tool-button.tsx";
import { classes } from "../../ui/classes.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { MENU_ROW_CLASS, Popover } from "../../ui/menu.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface TemplateButtonProps {
  disabled?: boolean;
  onChoose: (template: SmsTemplate) => void;
}

export function TemplateButton({ disabled, onChoose }: TemplateButtonProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      width={320}
      label="Templates"
      trigger={
        <ToolButton icon={FileText} disabled={disabled} title="Insert a saved SMS template">
          <span className="@max-[470px]:sr-only">Template</span>
        </ToolButton>
      }
    >
      <SmsTemplateChoice
        onChoose={(template) => {
          // The closing popover moves the focus to its button. Wait for that, so that `onChoose` can move it elsewhere.
          flushSync(() => setOpen(false));
          setTimeout(() => onChoose(template));
        }}
      />
    </Popover>
  );
}

function SmsTemplateChoice({ onChoose }: Pick<TemplateButtonProps, "onChoose">) {
  const templates = useLoad(() => apiClient.sms.templates.list(), []);
  if (templates.state === "loading") return <p className="p-2 text-muted">Loading…</p>;
  if (templates.state === "failed") {
    return (
      <FailureLine onRetry={templates.reload} className="p-2 text-second">
        The templates didn’t load ({templates.error}).
      </FailureLine>
    );
  }
  if (templates.value.length === 0) {
    return (
      <p className="p-2 text-muted">No SMS templates yet. Add some in Settings → Templates.</p>
    );
  }
  return templates.value.map((template) => (
    <button
      key={template.id}
      type="button"
      onClick={() => onChoose(template)}
      className={classes(MENU_ROW_CLASS, "flex-col items-stretch gap-0! py-1.5")}
    >
      <span className="truncate font-medium">{template.name}</span>
      <span className="truncate text-muted text-small">{template.body}</span>
    </button>
  ));
}
