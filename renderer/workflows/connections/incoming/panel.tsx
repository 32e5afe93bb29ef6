/** Webhooks to which other programs post. */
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
import { InlineCode, Secret, SecretDialog } from "../secret.tsx";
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

type NewLink = Pick<InboundWebhookCreated, "url"> & {
  signing_secret?: string | null;
  /** Only for a new webhook. Lists the steps in the other program. */
  recipe?: InboundRecipe;
};

export function InboundWebhooksPanel() {
  // Webhooks and assistants use the same service, so both can be reached from the same places.
  const endpoint = useLoad(() => apiClient.mcpKeys.endpoint(), []);
  const [newLink, setNewLink] = useState<NewLink | null>(null);
  return (
    <div className="flex flex-col gap-6">
      {endpoint.state === "loaded" && (
        <ReachNote reach={endpoint.value.reach} what="Inbound links work" />
      )}
      <WebhooksPanel
        question="Where do leads come from?"
        recipes={inboundRecipes}
        toDraft={draftOf}
        Form={IncomingForm}
        onCreated={(created, recipe) => setNewLink({ ...created, recipe })}
        label="Inbound webhooks"
        read={() => apiClient.inboundWebhooks.list()}
        none={{
          title: "No inbound webhooks yet",
          hint: "Create one to start receiving leads from Facebook, Typeform, Zapier, or your own code.",
        }}
        row={(row) => (
          <IncomingRow key={row.webhook.id} {...row} onNewUrl={(url) => setNewLink({ url })} />
        )}
      />
      <NativeNote />
      {newLink && <NewLinkDialog link={newLink} onClose={() => setNewLink(null)} />}
    </div>
  );
}

const NativeNote = () => (
  <p className="text-second text-small">
    <strong>Native mode payload</strong> — POST JSON to your URL with{" "}
    <InlineCode>{'{ "event": "<event>", "data": { ... } }'}</InlineCode>. Supported events:{" "}
    {INBOUND_WEBHOOK_ACTIONS.join(", ")}. Example:{" "}
    <InlineCode>
      {
        '{ "event": "contact.create", "data": { "first_name": "Ana", "phone": "+14165550134", "tags": ["lead"] } }'
      }
    </InlineCode>
  </p>
);

const NewLinkDialog = ({ link, onClose }: { link: NewLink; onClose: () => void }) => (
  <SecretDialog title="Inbound webhook URL" onClose={onClose}>
    <Secret
      about="This is the URL external services POST to. Save it now — you won't see the full URL again. (You can always rotate to a fresh one from the list.)"
      text={link.url}
      failed="Could not copy. Select the text and copy it."
    >
      Copy URL
    </Secret>
    {link.signing_secret && (
      <Secret
        title="Signing secret"
        about={
          <>
            Configure your sender to sign each POST with HMAC-SHA256 of the raw body using this
            secret, sent as <InlineCode>{"X-Halvery-Signature: sha256=<hex>"}</InlineCode>. We'll
            verify it on every request.
          </>
        }
        text={link.signing_secret}
        copied="Copied secret"
        failed="Could not copy. Select the text and copy it."
      >
        Copy signing secret
      </Secret>
    )}
    {link.recipe && <RecipeSteps recipe={link.recipe} url={link.url} />}
  </SecretDialog>
);
