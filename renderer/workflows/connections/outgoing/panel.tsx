/** Webhooks that send events to other programs. */
import { useState } from "react";
import type { WebhookCreated } from "../../../../domain/api/connections.ts";
import { apiClient } from "../../../api/client.ts";
import { WebhooksPanel } from "../panel.tsx";
import { outboundRecipes } from "../recipes/outbound.ts";
import type { OutboundRecipe } from "../recipes/recipe.ts";
import { RecipeSteps } from "../recipes/recipes.tsx";
import { InlineCode, Secret, SecretDialog } from "../secret.tsx";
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
  const [created, setCreated] = useState<(WebhookCreated & { recipe: OutboundRecipe }) | null>(
    null,
  );
  return (
    <div className="flex flex-col gap-6">
      <WebhooksPanel
        question="Where should events go?"
        recipes={outboundRecipes}
        toDraft={draftOf}
        Form={OutgoingForm}
        onCreated={(webhook, recipe) => setCreated({ ...webhook, recipe })}
        label="Outbound webhooks"
        read={() => apiClient.webhooks.list()}
        none={{
          title: "No webhooks configured",
          hint: "Send your CRM events to Zapier, Make, n8n, or any custom URL.",
        }}
        row={(row) => <OutgoingRow key={row.webhook.id} {...row} />}
      />
      <p className="text-second text-small">
        <strong>Verify the signature</strong> — every POST includes{" "}
        <InlineCode>{"X-HV-Signature: sha256=<hex>"}</InlineCode> which is HMAC-SHA256 of the raw
        body using the signing secret you saved when creating the webhook. Compute the same hash on
        your end and compare — equal means the payload is authentic.
      </p>
      {created && (
        <SecretDialog title="Webhook signing secret" onClose={() => setCreated(null)}>
          <Secret
            about={
              <>
                Save this now — you won't see it again. Use it to verify the{" "}
                <InlineCode>X-HV-Signature</InlineCode> header on every webhook we send. Lost it?
                Just delete this webhook and create a new one.
              </>
            }
            text={created.secret}
            failed="Could not copy. Select the secret and copy it."
          >
            Copy to clipboard
          </Secret>
          <RecipeSteps recipe={created.recipe} />
        </SecretDialog>
      )}
    </div>
  );
}
