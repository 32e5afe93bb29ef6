/** Addresses that are told of what happens here. */
import { useState } from "react";
import type { WebhookCreated, WebhookSubscription } from "../../../../domain/api/connections.ts";
import { apiClient } from "../../../api/client.ts";
import { useDraft } from "../../../stores/drafts.ts";
import { useLoad } from "../../../ui/use-load.ts";
import { WebhookList } from "../list.tsx";
import { outboundRecipes } from "../recipes/outbound.ts";
import { type OutboundRecipe, recipeById } from "../recipes/recipe.ts";
import { RecipePicker, RecipeSteps } from "../recipes/recipes.tsx";
import { HeaderForm, Secret, SecretDialog } from "../secret.tsx";
import { type OutgoingDraft, OutgoingForm } from "./form.tsx";
import { OutgoingRow } from "./row.tsx";

const draftOf = ({ id, name, does, events }: OutboundRecipe): OutgoingDraft => ({
  recipe: id,
  name,
  url: "",
  description: does,
  events: [...events],
});

export function OutboundWebhooksPanel() {
  const load = useLoad<readonly WebhookSubscription[]>(() => apiClient.webhooks.list(), []);
  const draft = useDraft<OutgoingDraft | null>("new webhook", null);
  const [open, setOpen] = useState<string | null>(null);
  const [made, setMade] = useState<(WebhookCreated & { recipe?: OutboundRecipe }) | null>(null);
  const recipe = draft.value && recipeById(outboundRecipes, draft.value.recipe);
  return (
    <div className="flex flex-col gap-6">
      {draft.value && recipe ? (
        <OutgoingForm
          recipe={recipe}
          draft={draft.value}
          onChange={draft.set}
          onCancel={draft.forget}
          onCreated={(created) => {
            setMade({ ...created, recipe });
            draft.forget();
            load.reload();
          }}
        />
      ) : (
        <RecipePicker
          title="Where should events go?"
          recipes={outboundRecipes}
          onPick={(picked) => draft.set(draftOf(picked))}
        />
      )}
      <WebhookList
        label="Outbound webhooks"
        load={load}
        none={{
          title: "No webhooks configured",
          hint: "Send your CRM events to Zapier, Make, n8n, or any custom URL.",
        }}
      >
        {(webhook) => (
          <OutgoingRow
            key={webhook.id}
            webhook={webhook}
            isOpen={webhook.id === open}
            onToggle={() => setOpen(webhook.id === open ? null : webhook.id)}
            onChanged={load.reload}
          />
        )}
      </WebhookList>
      <p className="text-second text-small">
        <strong>Verify the signature</strong> — every POST includes{" "}
        <HeaderForm>{"X-HV-Signature: sha256=<hex>"}</HeaderForm> which is HMAC-SHA256 of the raw
        body using the signing secret you saved when creating the webhook. Compute the same hash on
        your end and compare — equal means the payload is authentic.
      </p>
      {made && (
        <SecretDialog title="Webhook signing secret" onClose={() => setMade(null)}>
          <Secret
            about={
              <>
                Save this now — you won't see it again. Use it to verify the{" "}
                <HeaderForm>X-HV-Signature</HeaderForm> header on every webhook we send. Lost it?
                Just delete this webhook and create a new one.
              </>
            }
            text={made.secret}
            failed="Could not copy. Select the secret and copy it."
          >
            Copy to clipboard
          </Secret>
          {made.recipe && <RecipeSteps recipe={made.recipe} />}
        </SecretDialog>
      )}
    </div>
  );
}
