import type { FormEvent } from "react";
import { toast } from "sonner";
import type { InboundWebhookCreated } from "../../../../domain/api/connections.ts";
import { apiClient } from "../../../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../../../ui/button.tsx";
import { Checkbox, Radio } from "../../../ui/choice.tsx";
import { FormField } from "../../../ui/form.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { useAct } from "../../use-act.ts";
import { WebhookMappingEditor } from "../mapping/editor.tsx";
import { type EditedMapping, toMapping } from "../mapping/values.ts";
import type { WebhookFormProps } from "../panel.tsx";
import type { InboundRecipe } from "../recipes/recipe.ts";
import { RecipeHeader } from "../recipes/recipes.tsx";
import { InlineCode } from "../secret.tsx";

export interface IncomingDraft {
  /** The id of the recipe that filled in the draft. */
  recipe: string;
  name: string;
  description: string;
  mode: "native" | "mapped";
  mapping: EditedMapping;
  sample: string;
  isSigned: boolean;
}

type IncomingFormProps = WebhookFormProps<InboundRecipe, IncomingDraft, InboundWebhookCreated>;

const MODES = [
  {
    mode: "native",
    label: "Native",
    about: "Sender posts { event, data } in Halvery's shape. Works with Zapier / Make / n8n.",
  },
  {
    mode: "mapped",
    label: "Mapped",
    about:
      "Sender posts whatever shape they use. You map their fields to Halvery's. Best for FB Lead Ads, Typeform.",
  },
] as const;

export function IncomingForm(props: IncomingFormProps) {
  const { recipe, draft, onChange, onCancel, onCreated } = props;
  const { mode, mapping } = draft;
  const { isBusy, act } = useAct(() => {});
  const change = (changes: Partial<IncomingDraft>) => onChange({ ...draft, ...changes });

  async function create(event: FormEvent) {
    event.preventDefault();
    if (mode === "mapped" && mapping.actions.length === 0) {
      toast.error("Mapped mode needs at least one action");
      return;
    }
    const description = draft.description.trim();
    const webhook = {
      name: draft.name.trim(),
      ...(description && { description }),
      mapping_mode: mode,
      ...(mode === "mapped" && { mapping: toMapping(mapping) }),
      enable_signing: draft.isSigned,
    };
    const created = await act(() => apiClient.inboundWebhooks.create(webhook), {
      failed: "Failed to create",
    });
    if (created) onCreated(created);
  }

  return (
    <form
      onSubmit={create}
      className="flex flex-col gap-4 rounded-lg border border-line bg-sheet p-4"
    >
      <RecipeHeader recipe={recipe} />
      <FormField label="Name">
        <TextInput
          autoFocus
          maxLength={200}
          placeholder="e.g. Facebook Lead Ads, Typeform contact form, Zapier catch-all"
          value={draft.name}
          onChange={({ target }) => change({ name: target.value })}
        />
      </FormField>
      <FormField label="Description (optional)">
        <TextInput
          placeholder="Where do the leads come from? Free-form."
          value={draft.description}
          onChange={({ target }) => change({ description: target.value })}
        />
      </FormField>
      <fieldset className="grid grid-cols-2 gap-2 max-lg:grid-cols-1">
        <legend className="mb-1 font-medium text-second text-small">Mode</legend>
        {MODES.map(({ mode: option, label, about }) => (
          <Radio
            key={option}
            name="mapping-mode"
            look="card"
            label={label}
            about={about}
            checked={mode === option}
            onChoose={() => change({ mode: option })}
          />
        ))}
      </fieldset>
      {mode === "mapped" && (
        <WebhookMappingEditor
          value={mapping}
          onChange={(next) => change({ mapping: next })}
          sample={draft.sample}
          onSample={(sample) => change({ sample })}
        />
      )}
      <Checkbox
        checked={draft.isSigned}
        disabled={recipe.cantSign !== undefined}
        onChange={(isSigned) => change({ isSigned })}
        label={
          <>
            <span className="block font-medium">Require HMAC signature</span>
            <span className="text-second text-small">
              {recipe.cantSign ?? (
                <>
                  Adds a shared secret. Senders must include{" "}
                  <InlineCode>{"X-Halvery-Signature: sha256=<hex>"}</InlineCode> on every POST.
                  Recommended only if your sender supports it (Stripe, GitHub, custom code). Skip
                  otherwise — the URL token is already a long random secret.
                </>
              )}
            </span>
          </>
        }
      />
      <div className="flex gap-2">
        <PrimaryButton disabled={!draft.name.trim()} loading={isBusy} loadingLabel="Creating…">
          Create webhook
        </PrimaryButton>
        <SecondaryButton onClick={onCancel}>Cancel</SecondaryButton>
      </div>
    </form>
  );
}
