/** The webhooks of one direction. */
import { type ComponentType, type ReactNode, useState } from "react";
import { useDraft } from "../../stores/drafts.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FormNotice } from "../../ui/form.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { FoldList } from "../fold-row.tsx";
import { type Recipe, recipeById } from "./recipes/recipe.ts";
import { RecipePicker } from "./recipes/recipes.tsx";

export interface WebhookFormProps<R, Draft, Created> {
  recipe: R;
  draft: Draft;
  onChange: (draft: Draft) => void;
  onCancel: () => void;
  onCreated: (created: Created) => void;
}

export interface WebhookRowProps<Webhook> {
  webhook: Webhook;
  isOpen: boolean;
  onToggle: () => void;
  onChanged: () => void;
}

interface WebhooksPanelProps<R, Draft, Webhook, Created> {
  question: string;
  recipes: readonly R[];
  toDraft: (recipe: R) => Draft;
  Form: ComponentType<WebhookFormProps<R, Draft, Created>>;
  onCreated: (created: Created, recipe: R) => void;
  label: string;
  read: () => Promise<readonly Webhook[]>;
  none: { title: string; hint: string };
  row: (props: WebhookRowProps<Webhook>) => ReactNode;
}

export function WebhooksPanel<
  R extends Recipe,
  Draft extends { recipe: string },
  Webhook extends { id: string },
  Created,
>(props: WebhooksPanelProps<R, Draft, Webhook, Created>) {
  const { question, recipes, toDraft, Form, onCreated, label, read, none, row } = props;
  const load = useLoad(read, []);
  const draft = useDraft<Draft | null>(`new one of ${label}`, null);
  const [open, setOpen] = useState<string | null>(null);
  const recipe = draft.value && recipeById(recipes, draft.value.recipe);
  return (
    <>
      {draft.value && recipe ? (
        <Form
          recipe={recipe}
          draft={draft.value}
          onChange={draft.set}
          onCancel={draft.forget}
          onCreated={(created) => {
            onCreated(created, recipe);
            draft.forget();
            load.reload();
          }}
        />
      ) : (
        <RecipePicker
          title={question}
          recipes={recipes}
          onPick={(picked) => draft.set(toDraft(picked))}
        />
      )}
      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "failed" && (
        <FormNotice tone="danger">
          <FailureLine onRetry={load.reload} className="">
            {load.error}
          </FailureLine>
        </FormNotice>
      )}
      {load.state === "loaded" && load.value.length === 0 && (
        <div className="rounded-lg border border-edge border-dashed px-4 py-6 text-center">
          <p className="font-semibold">{none.title}</p>
          <p className="text-second">{none.hint}</p>
        </div>
      )}
      {load.state === "loaded" && load.value.length > 0 && (
        <FoldList label={label}>
          {load.value.map((webhook) =>
            row({
              webhook,
              isOpen: webhook.id === open,
              onToggle: () => setOpen(webhook.id === open ? null : webhook.id),
              onChanged: load.reload,
            }),
          )}
        </FoldList>
      )}
    </>
  );
}
