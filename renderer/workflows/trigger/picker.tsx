import { Zap } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import type { TriggerType } from "../../../domain/api/workflows.ts";
import { WORKFLOW_TRIGGER_EVENTS } from "../../../domain/events.ts";
import { formatEventName } from "../../../domain/workflows/triggers.ts";
import { apiClient } from "../../api/client.ts";
import { classes } from "../../ui/classes.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { IconTile } from "../../ui/icon.tsx";
import { SearchInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { ChoiceCard, ChoiceGrid } from "../choice-card.tsx";
import { triggerKinds } from "./kinds.ts";

interface TriggerPickerProps {
  type: TriggerType;
  /** The name of an event, or the id of an inbound webhook. */
  event: string;
  onPick: (type: TriggerType, event?: string) => void;
  onClose: () => void;
}

export function TriggerPickerModal({ type, event, onPick, onClose }: TriggerPickerProps) {
  const [shown, show] = useState(type);
  const current = shown === type ? event : null;
  return (
    <Modal
      open
      size="wide"
      dismissOnClickOutside
      icon={Zap}
      title="Pick a trigger"
      subtitle="When should this workflow run?"
      onClose={onClose}
    >
      <div className="flex gap-5 max-md:flex-col">
        <nav
          aria-label="Kinds of triggers"
          className="flex w-50 shrink-0 flex-col gap-1 max-md:grid max-md:w-full max-md:grid-cols-2"
        >
          {triggerKinds.map((kind) => (
            <button
              key={kind.type}
              type="button"
              aria-current={kind.type === shown || undefined}
              onClick={() => show(kind.type)}
              className={classes(
                "flex h-10 items-center gap-2 rounded-md px-2 text-left font-medium",
                kind.type === shown ? "bg-accent-soft font-semibold" : "hover:bg-quiet",
              )}
            >
              <IconTile {...kind.tile} />
              {kind.label}
            </button>
          ))}
        </nav>
        <div className="h-110 min-w-0 flex-1 overflow-y-auto p-1 max-md:h-auto">
          {shown === "entity_event" && (
            <Events current={current} onPick={(name) => onPick(shown, name)} />
          )}
          {shown === "inbound_webhook" && (
            <InboundWebhookPicker current={current} onPick={(id) => onPick(shown, id)} />
          )}
          {shown === "scheduled" && (
            <ChoiceCard
              title="Schedule trigger"
              about="Fire once, hourly, daily, or weekly in your local timezone. Configure the exact schedule on the next screen."
              onClick={() => onPick(shown)}
            />
          )}
          {shown === "manual" && (
            <ChoiceCard
              title="Manual"
              about="The workflow only runs when you start it with Run now."
              onClick={() => onPick(shown)}
            />
          )}
        </div>
      </div>
    </Modal>
  );
}

interface PickProps {
  current: string | null;
  onPick: (event: string) => void;
}

function Events({ current, onPick }: PickProps) {
  const [query, setQuery] = useState("");
  const sought = query.toLowerCase();
  const events = WORKFLOW_TRIGGER_EVENTS.filter(
    (name) => name.includes(sought) || formatEventName(name).toLowerCase().includes(sought),
  );
  return (
    <>
      <SearchInput
        aria-label="Search events"
        placeholder="Search events (e.g. contact, deal, sms)..."
        value={query}
        onChange={({ target }) => setQuery(target.value)}
        className="mb-2"
      />
      <div className="grid grid-cols-2 gap-2 max-md:grid-cols-1">
        {events.map((name) => (
          <ChoiceCard
            key={name}
            title={formatEventName(name)}
            about={name}
            isChosen={name === current}
            onClick={() => onPick(name)}
          />
        ))}
      </div>
      {events.length === 0 && <p className="text-second">No events match "{query}"</p>}
    </>
  );
}

function InboundWebhookPicker({ current, onPick }: PickProps) {
  const load = useLoad(() => apiClient.inboundWebhooks.list(), []);
  if (load.state === "loading") return <p className="text-muted">Loading…</p>;
  if (load.state === "failed") {
    return (
      <FailureLine onRetry={load.reload}>Could not load inbound webhooks: {load.error}</FailureLine>
    );
  }
  if (load.value.length === 0) {
    return (
      <div>
        <p className="font-semibold">You don't have any inbound webhooks yet.</p>
        <p className="text-second">
          Create one in{" "}
          <Link to="/settings/webhooks?tab=inbound" className="font-medium underline">
            Settings → Connections
          </Link>
          , then come back here to chain a workflow off its incoming events.
        </p>
      </div>
    );
  }
  return (
    <>
      <p className="mb-2 text-second">
        Pick the inbound webhook that should fire this workflow. The webhook's payload becomes
        available to your steps via {"{{trigger.payload.X}}"}.
      </p>
      <ChoiceGrid>
        {load.value.map(({ id, name, description, is_active, mapping_mode }) => (
          <ChoiceCard
            key={id}
            isChosen={id === current}
            isFaint={!is_active}
            title={
              <span className="flex flex-wrap items-center gap-1.5">
                {name}
                {!is_active && <StatusPill>paused</StatusPill>}
                <StatusPill>{mapping_mode}</StatusPill>
              </span>
            }
            about={description}
            onClick={() => onPick(id)}
          />
        ))}
      </ChoiceGrid>
    </>
  );
}
