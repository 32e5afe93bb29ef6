/** Links to which others post. */
import { useState } from "react";
import type { InboundWebhookCreated } from "../../../../domain/api/connections.ts";
import { INBOUND_WEBHOOK_ACTIONS } from "../../../../domain/events.ts";
import { EMPTY_MAPPING } from "../../../../domain/workflows/mapping.ts";
import { apiClient } from "../../../api/client.ts";
import { ReachNote } from "../../../ui/reach-note.tsx";
import { useLoad } from "../../../ui/use-load.ts";
import { WebhooksPanel } from "../panel.tsx";
import { inboundRecipes } from "../recipes/inbound.ts";
import { type InboundRecipe, recipeToMapping } from "../recipes/recipe.ts";
import { RecipeSteps } from "../recipes/recipes.tsx";
import { HeaderForm, Secret, SecretDialog } from "../secret.tsx";
import { type IncomingDraft, IncomingForm } from "./form.tsx";
import { IncomingRow } from "./row.tsx";

function draftOf(recipe: InboundRecipe): IncomingDraft {
  const mapping = recipeToMapping(recipe);
  return {
    recipe: recipe.id,
    name: recipe.name,
    description: recipe.does,
    mode: mapping ? "mapped" : "native",
    mapping: mapping ?? EMPTY_MAPPING,
    sample: "",
    isSigned: false,
  };
}

type Made = Pick<InboundWebhookCreated, "url"> & {
  signing_secret?: string | null;
  /** Of a new link, with what is to be done on the other side. */
  recipe?: InboundRecipe;
};

export function InboundWebhooksPanel() {
  // Assistants and posts come to the same service.
  const endpoint = useLoad(() => apiClient.mcpKeys.endpoint(), []);
  const [made, setMade] = useState<Made | null>(null);
  return (
    <div className="flex flex-col gap-6">
      {endpoint.state === "loaded" && (
        <ReachNote reach={endpoint.value.reach} what="Inbound links work" />
      )}
      <WebhooksPanel
        question="Where do leads come from?"
        recipes={inboundRecipes}
        begin={draftOf}
        Form={IncomingForm}
        onCreated={(created, recipe) => setMade({ ...created, recipe })}
        label="Inbound webhooks"
        read={() => apiClient.inboundWebhooks.list()}
        none={{
          title: "No inbound webhooks yet",
          hint: "Create one to start receiving leads from Facebook, Typeform, Zapier, or your own code.",
        }}
        row={(row) => (
          <IncomingRow key={row.webhook.id} {...row} onNewUrl={(url) => setMade({ url })} />
        )}
      />
      <NativeNote />
      {made && <MadeDialog made={made} onClose={() => setMade(null)} />}
    </div>
  );
}

const NativeNote = () => (
  <p className="text-second text-small">
    <strong>Native mode payload</strong> — POST JSON to your URL with{" "}
    <HeaderForm>{'{ "event": "<event>", "data": { ... } }'}</HeaderForm>. Supported events:{" "}
    {INBOUND_WEBHOOK_ACTIONS.join(", ")}. Example:{" "}
    <HeaderForm>
      {
        '{ "event": "contact.create", "data": { "first_name": "Ana", "phone": "+14165550134", "tags": ["lead"] } }'
      }
    </HeaderForm>
  </p>
);

const MadeDialog = ({ made, onClose }: { made: Made; onClose: () => void }) => (
  <SecretDialog title="Inbound webhook URL" onClose={onClose}>
    <Secret
      about="This is the URL external services POST to. Save it now — you won't see the full URL again. (You can always rotate to a fresh one from the list.)"
      text={made.url}
      failed="Could not copy. Select the text and copy it."
    >
      Copy URL
    </Secret>
    {made.signing_secret && (
      <Secret
        title="Signing secret"
        about={
          <>
            Configure your sender to sign each POST with HMAC-SHA256 of the raw body using this
            secret, sent as <HeaderForm>{"X-Halvery-Signature: sha256=<hex>"}</HeaderForm>. We'll
            verify it on every request.
          </>
        }
        text={made.signing_secret}
        copied="Copied secret"
        failed="Could not copy. Select the text and copy it."
      >
        Copy signing secret
      </Secret>
    )}
    {made.recipe && <RecipeSteps recipe={made.recipe} url={made.url} />}
  </SecretDialog>
);
