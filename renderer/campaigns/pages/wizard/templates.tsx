/** The first step of the wizard: choose a template. */
import { PenLine } from "lucide-react";
import { useState } from "react";
import type {
  CampaignChannel,
  CampaignTemplate,
} from "../../../../domain/api/campaigns/campaigns.ts";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { IconTile } from "../../../ui/icon.tsx";
import { FilterChip, StatusPill } from "../../../ui/pill.tsx";
import type { Load } from "../../../ui/use-load.ts";
import { CHANNELS } from "../../status.tsx";
import { isSeries } from "./new-draft.ts";

interface TemplatesProps {
  load: Load<CampaignTemplate[]>;
  isNewsletter: boolean;
  /** Null to start without a template. */
  onChoose: (template: CampaignTemplate | null) => void;
}

const FILTERS: [CampaignChannel | null, string][] = [
  [null, "All"],
  ["email", "Email"],
  ["sms", "SMS"],
];

const CARD =
  "flex rounded-lg border border-edge p-4 text-left transition-colors hover:border-edge-strong hover:bg-quiet";

export function Templates({ load, isNewsletter, onChoose }: TemplatesProps) {
  const [channel, setChannel] = useState<CampaignChannel | null>(null);
  const all = load.state === "loaded" ? load.value : null;
  const shown = all?.filter((template) => !channel || template.channel === channel);
  return (
    <>
      <h2 className="text-title">How do you want to start?</h2>
      <p className="mt-1 max-w-150 text-second">
        {isNewsletter
          ? "Pick a layout made for your industry, or start blank. Either way your contact card and a compliant footer come included."
          : "Pick a pre-built template tuned for a common service-business scenario, or start from a blank canvas if you'd rather write your own."}
      </p>
      <button
        type="button"
        onClick={() => onChoose(null)}
        className={`${CARD} mt-5 w-full items-center gap-3`}
      >
        <IconTile icon={PenLine} size={36} colour="neutral" />
        <span>
          <span className="block font-semibold">Start blank</span>
          <span className="text-second">
            {isNewsletter
              ? "A short letter with your contact card and footer. Add blocks from the palette."
              : "Empty draft. You pick the channel, write the content, and choose the audience yourself."}
          </span>
        </span>
      </button>
      <div className="mt-8 mb-3 flex flex-wrap items-end gap-x-6 gap-y-3">
        <div className="min-w-0 flex-1 basis-80">
          <h3 className="text-lead">Start from a template</h3>
          <p className="text-second">
            {isNewsletter
              ? "Ready-made issues for your industry, chosen from what you told us at sign-up. Replace the [bracketed] parts with your own."
              : "Starter campaigns covering welcome series, win-back, appointment reminders, vertical drips, and more. Pre-shaped content + audience."}
          </p>
        </div>
        {!isNewsletter && (
          <div className="flex gap-1.5">
            {FILTERS.map(([value, label]) => (
              <FilterChip
                key={label}
                label={label}
                active={value === channel}
                onClick={() => setChannel(value)}
              />
            ))}
          </div>
        )}
      </div>
      {load.state === "loading" && <p className="text-muted">Loading templates…</p>}
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload}>Couldn't load templates: {load.error}</FailureLine>
      )}
      {shown?.length === 0 && <p className="text-muted">No templates match that filter.</p>}
      <div className="grid grid-cols-[repeat(auto-fill,minmax(260px,1fr))] gap-3">
        {shown?.map((template) => (
          <TemplateCard key={template.id} template={template} onClick={() => onChoose(template)} />
        ))}
      </div>
    </>
  );
}

function TemplateCard({ template, onClick }: { template: CampaignTemplate; onClick: () => void }) {
  const { channel, vertical, name, description, suggested_steps } = template;
  const { icon: Icon, label } = CHANNELS[channel];
  return (
    <button type="button" onClick={onClick} className={`${CARD} flex-col`}>
      <span className="flex w-full items-center gap-2">
        <span className="flex-1 truncate font-semibold">{name}</span>
        <Icon size={14} aria-label={label} className="text-second" />
      </span>
      <span className="mt-0.5 mb-3 text-second">{description}</span>
      <span className="mt-auto flex gap-1.5">
        <StatusPill>{vertical}</StatusPill>
        {isSeries(template) && <StatusPill>{suggested_steps.length + 1}-step</StatusPill>}
      </span>
    </button>
  );
}
