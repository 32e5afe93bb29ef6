import { ChevronDown, ListTree } from "lucide-react";
import { useState } from "react";
import type { EmailTemplate } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { MENU_ROW_CLASS, Popover } from "../../ui/menu.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface TemplateButtonProps {
  onChoose: (template: EmailTemplate) => void;
}

/** Shows nothing if there are no templates. */
export function TemplateButton({ onChoose }: TemplateButtonProps) {
  const [isOpen, setOpen] = useState(false);
  const load = useLoad(() => apiClient.emailTemplates.list(), []);
  if (load.state !== "loaded" || load.value.length === 0) return null;
  return (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      align="end"
      width={320}
      label="Templates"
      className="max-h-68"
      trigger={
        <SecondaryButton icon={ListTree}>
          <span className="max-md:sr-only">Use template</span>
          <ChevronDown size={12} />
        </SecondaryButton>
      }
    >
      {load.value.map((template) => (
        <button
          key={template.id}
          type="button"
          onClick={() => {
            setOpen(false);
            onChoose(template);
          }}
          className={classes(MENU_ROW_CLASS, "h-11 flex-col items-stretch justify-center gap-0!")}
        >
          <span className="truncate font-medium">{template.name}</span>
          <span className="truncate text-muted text-small">{template.subject}</span>
        </button>
      ))}
    </Popover>
  );
}
