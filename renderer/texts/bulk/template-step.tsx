import { ChevronLeft } from "lucide-react";
import { useRef } from "react";
import type { SmsTemplate } from "../../../bridge/contract/texts.ts";
import { apiClient } from "../../api/client.ts";
import { MergeFieldMenu } from "../../records/messages/merge-menu.tsx";
import { OptOutFooterIndicator } from "../../records/messages/opt-out-footer.tsx";
import { TemplateChoices } from "../../records/messages/template-option.tsx";
import { TextLength } from "../../records/messages/text-length.tsx";
import { ToolButton } from "../../records/messages/tool-button.tsx";
import { TextArea } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface TemplateStepProps {
  audience: string;
  /** Null if the user writes a custom message. */
  template: SmsTemplate | null;
  onTemplate: (template: SmsTemplate | null) => void;
  customText: string;
  onCustomText: (text: string) => void;
}

export function TemplateStep(props: TemplateStepProps) {
  const { audience, template, onTemplate, customText, onCustomText } = props;
  const load = useLoad(() => apiClient.sms.templates.list(), []);
  const templates = load.state === "loaded" ? load.value : [];
  const area = useRef<HTMLTextAreaElement>(null);

  if (template) {
    return (
      <TemplateChoices
        templates={templates}
        chosen={template}
        onChoose={onTemplate}
        aboutFresh="Compose a one-off message for this send. Merge fields still work."
        aboutOf={({ body }) => body}
      />
    );
  }
  const [first] = templates;
  return (
    <div className="flex flex-col gap-3">
      {first && (
        <ToolButton
          icon={ChevronLeft}
          onClick={() => onTemplate(first)}
          className="-ml-2 self-start"
        >
          Back to templates
        </ToolButton>
      )}
      <p className="flex items-center gap-2">
        <span className="font-medium text-second text-small">To</span>
        <span className="rounded-full bg-fill px-2.5 py-0.5 font-medium">{audience}</span>
        <span className="text-muted text-small">sending individually to each</span>
      </p>
      <TextArea
        ref={area}
        rows={7}
        value={customText}
        aria-label="Message"
        placeholder="Write your message…"
        onChange={(event) => onCustomText(event.target.value)}
      />
      <div className="flex items-center gap-3">
        <MergeFieldMenu label="Insert merge field" field={area} onChange={onCustomText} />
        <OptOutFooterIndicator />
        <span className="ml-auto flex">
          <TextLength text={customText} />
        </span>
      </div>
    </div>
  );
}
