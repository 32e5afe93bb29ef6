/** Links to which others post. */
import { useState } from "react";
import type { InboundWebhook, InboundWebhookCreated } from "../../../../domain/api/connections.ts";
import { INBOUND_WEBHOOK_ACTIONS } from "../../../../domain/events.ts";
import { EMPTY_MAPPING } from "../../../../domain/workflows/mapping.ts";
import { apiClient } from "../../../api/client.ts";
import { useDraft } from "../../../stores/drafts.ts";
import { ReachNote } from "../../../ui/reach-note.tsx";
import { useLoad } from "../../../ui/use-load.ts";
import { WebhookList } from "../list.tsx";
import { inboundRecipes } from "../recipes/inbound.ts";
import { type InboundRecipe, recipeById, recipeToMapping } from "../recipes/recipe.ts";
import { RecipePicker, RecipeSteps } from "../recipes/recipes.tsx";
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
  const load = useLoad<readonly InboundWebhook[]>(() => apiClient.inboundWebhooks.list(), []);
  // Assistants and posts come to the same service.
  const endpoint = useLoad(() => apiClient.mcpKeys.endpoint(), []);
  const draft = useDraft<IncomingDraft | null>("new inbound webhook", null);
  const [open, setOpen] = useState<string | null>(null);
  const [made, setMade] = useState<Made | null>(null);
  const recipe = draft.value && recipeById(inboundRecipes, draft.value.recipe);
  return (
    <div className="flex flex-col gap-6">
      {endpoint.state === "there" && (
        <ReachNote reach={endpoint.value.reach} what="Inbound links work" />
      )}
      {draft.value && recipe ? (
        <IncomingForm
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
          title="Where do leads come from?"
          recipes={inboundRecipes}
          onPick={(picked) => draft.set(draftOf(picked))}
        />
      )}
      <WebhookList
        label="Inbound webhooks"
        load={load}
        none={{
          title: "No inbound webhooks yet",
          hint: "Create one to start receiving leads from Facebook, Typeform, Zapier, or your own code.",
        }}
      >
        {(webhook) => (
          <IncomingRow
            key={webhook.id}
            webhook={webhook}
            isOpen={webhook.id === open}
            onToggle={() => setOpen(webhook.id === open ? null : webhook.id)}
            onChanged={load.reload}
            onNewUrl={(url) => setMade({ url })}
          />
        )}
      </WebhookList>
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
