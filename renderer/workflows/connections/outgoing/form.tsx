import type { FormEvent } from "react";
import { toast } from "sonner";
import type { NewWebhook, WebhookCreated } from "../../../../domain/api/connections.ts";
import { WEBHOOK_EVENTS } from "../../../../domain/events.ts";
import { formatEventName } from "../../../../domain/workflows/triggers.ts";
import { apiClient } from "../../../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../../../ui/button.tsx";
import { FormField } from "../../../ui/form.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { FilterChip } from "../../../ui/pill.tsx";
import { useAct } from "../../use-act.ts";
import type { WebhookFormProps } from "../panel.tsx";
import type { OutboundRecipe } from "../recipes/recipe.ts";
import { RecipeHeader } from "../recipes/recipes.tsx";

export interface OutgoingDraft extends Required<NewWebhook> {
  description: string;
  /** The id of the recipe that filled in the draft. */
  recipe: string;
}

type OutgoingFormProps = WebhookFormProps<OutboundRecipe, OutgoingDraft, WebhookCreated>;

export function OutgoingForm(props: OutgoingFormProps) {
  const { recipe, draft, onChange, onCancel, onCreated } = props;
  const { isBusy, act } = useAct(() => {});
  const change = (changes: Partial<OutgoingDraft>) => onChange({ ...draft, ...changes });
  const name = draft.name.trim();
  const url = draft.url.trim();

  async function create(event: FormEvent) {
    event.preventDefault();
    if (draft.events.length === 0) return void toast.error("Pick at least one event type");
    const description = draft.description.trim();
    const webhook = { name, url, events: draft.events, ...(description && { description }) };
    const created = await act(() => apiClient.webhooks.create(webhook), {
      failed: "Failed to create",
    });
    if (created) onCreated(created);
  }

  return (
    <form
      onSubmit={create}
      className="flex flex-col gap-3 rounded-lg border border-line bg-sheet p-4"
    >
      <RecipeHeader recipe={recipe} />
      <FormField label="Name">
        <TextInput
          autoFocus
          maxLength={200}
          placeholder="e.g. Slack #wins channel"
          value={draft.name}
          onChange={({ target }) => change({ name: target.value })}
        />
      </FormField>
      <FormField label={recipe.urlTitle} hint={recipe.urlHint}>
        <TextInput
          inputMode="url"
          spellCheck={false}
          placeholder={recipe.urlPlaceholder}
          value={draft.url}
          onChange={({ target }) => change({ url: target.value })}
        />
      </FormField>
      <FormField label="Description (optional)">
        <TextInput
          placeholder="What's on the other side of this URL?"
          value={draft.description}
          onChange={({ target }) => change({ description: target.value })}
        />
      </FormField>
      <EventChips events={draft.events} onChange={(events) => change({ events })} />
      <div className="flex gap-2">
        <PrimaryButton disabled={!name || !url} loading={isBusy} loadingLabel="Creating…">
          Add webhook
        </PrimaryButton>
        <SecondaryButton onClick={onCancel}>Cancel</SecondaryButton>
      </div>
    </form>
  );
}

const ALL = "*";

interface EventChipsProps {
  events: readonly string[];
  onChange: (events: string[]) => void;
}

function EventChips({ events, onChange }: EventChipsProps) {
  const isAll = events.includes(ALL);
  const toggle = (event: string) => {
    const others = events.filter((selected) => selected !== ALL && selected !== event);
    onChange(events.includes(event) ? others : [...others, event]);
  };
  return (
    <fieldset>
      <legend className="mb-1.5 font-medium text-second text-small">Events to deliver</legend>
      <div className="flex flex-wrap gap-1.5">
        <FilterChip label="All events (*)" edged active={isAll} onClick={() => onChange([ALL])} />
        {WEBHOOK_EVENTS.map((event) => (
          <FilterChip
            key={event}
            label={formatEventName(event)}
            title={event}
            edged
            active={events.includes(event)}
            onClick={() => toggle(event)}
            className={isAll ? "opacity-50" : undefined}
          />
        ))}
      </div>
    </fieldset>
  );
}
