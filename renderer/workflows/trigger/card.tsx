/** Edits what starts the workflow, and on which conditions. */
import { useState } from "react";
import { formatEventName, TRIGGER_TYPE_LABELS } from "../../../domain/workflows/triggers.ts";
import { apiClient } from "../../api/client.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { FormField } from "../../ui/form.tsx";
import { IconTile } from "../../ui/icon.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { ConditionGroupEditor } from "../editor/conditions.tsx";
import type { WorkflowDraft } from "../editor/draft.ts";
import { FoldButton } from "../fold-button.tsx";
import { triggerTile } from "./kinds.ts";
import { TriggerPickerModal } from "./picker.tsx";
import { ScheduleTriggerEditor } from "./schedule.tsx";
import { StatusBecomesPicker } from "./status-becomes.tsx";

interface TriggerCardProps {
  draft: WorkflowDraft;
  onChange: (changes: Partial<WorkflowDraft>) => void;
}

export function TriggerCard({ draft, onChange }: TriggerCardProps) {
  const { trigger_type: type, trigger_event: event, condition } = draft;
  const [isOpen, setOpen] = useState(true);
  const [isPicking, setPicking] = useState(false);
  return (
    <section aria-label="Trigger" className="rounded-lg border border-line bg-sheet">
      <header className="flex h-12 items-center gap-3 pr-2.5 pl-3.5">
        <IconTile size={32} {...triggerTile(type)} />
        <div className="min-w-0 flex-1">
          <p className="text-muted text-small">Trigger</p>
          <p className="truncate font-semibold">{titleOf(draft)}</p>
        </div>
        <SecondaryButton size="sm" onClick={() => setPicking(true)}>
          Change
        </SecondaryButton>
        <FoldButton isOpen={isOpen} onToggle={() => setOpen(!isOpen)} />
      </header>
      {isOpen && (
        <div className="mx-3.5 flex flex-col gap-4 border-line border-t py-3.5">
          <Details draft={draft} onChange={onChange} />
          <ConditionGroupEditor
            title="Only run if (optional)"
            none="Leave empty to run every time."
            group={condition}
            onChange={(group) => onChange({ condition: group })}
          />
        </div>
      )}
      {isPicking && (
        <TriggerPickerModal
          type={type}
          event={event}
          onClose={() => setPicking(false)}
          onPick={(trigger_type, trigger_event) => {
            onChange({ trigger_type, ...(trigger_event && { trigger_event }) });
            setPicking(false);
          }}
        />
      )}
    </section>
  );
}

function titleOf({ trigger_type: type, trigger_event: event, schedule }: WorkflowDraft): string {
  if (type === "entity_event" && event) return formatEventName(event);
  if (type !== "scheduled") return TRIGGER_TYPE_LABELS[type];
  const { recurrence, time_of_day: time } = schedule;
  if (recurrence === "one_time") return "Once";
  if (recurrence === "hourly") return "Every hour";
  return `${recurrence === "daily" ? "Daily" : "Weekly"}${time ? ` at ${time}` : ""}`;
}

/** Says when an event starts no workflow, though people expect it. */
const EVENT_HINTS: Record<string, string> = {
  "meeting.cancelled":
    "Runs when the guest cancels. Deleting the meeting yourself doesn't start it.",
  "tag.applied":
    "If you tag several contacts at once, you are asked first. Tags from an import don't start it.",
};

function Details({ draft, onChange }: TriggerCardProps) {
  const { trigger_type: type, trigger_event: event, condition } = draft;
  switch (type) {
    case "scheduled":
      return (
        <ScheduleTriggerEditor
          config={draft.schedule}
          onChange={(schedule) => onChange({ schedule })}
        />
      );
    case "inbound_webhook":
      return <InboundLink id={event} />;
    case "manual":
      return (
        <p className="text-second">
          This workflow only runs when you start it with Run now, in the list of workflows.
        </p>
      );
    default:
      return (
        <>
          <FormField label="Event" hint="Use the Change button above to pick a different event.">
            <SelectInput disabled>
              <option>{formatEventName(event)}</option>
            </SelectInput>
          </FormField>
          {EVENT_HINTS[event] && <p className="text-second text-small">{EVENT_HINTS[event]}</p>}
          {event === "contact.status_changed" && (
            <StatusBecomesPicker
              condition={condition}
              onChange={(group) => onChange({ condition: group })}
            />
          )}
        </>
      );
  }
}

function InboundLink({ id }: { id: string }) {
  const load = useLoad(() => apiClient.inboundWebhooks.list(), []);
  const link = load.state === "loaded" && load.value.find((webhook) => webhook.id === id);
  if (load.state === "loaded" && !link) {
    return (
      <p className="text-danger">
        The inbound webhook is gone, so nothing starts this workflow. Click Change above and pick
        another one.
      </p>
    );
  }
  return (
    <p className="text-second">
      This workflow runs after {link ? <strong>{link.name}</strong> : "the picked inbound webhook"}{" "}
      ingests a payload. Use the Change button above to pick a different one.
    </p>
  );
}
