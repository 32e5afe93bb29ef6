import { toast } from "sonner";
import { CardAction } from "../../../ui/card.tsx";
import { copyToClipboard } from "../../../ui/clipboard.ts";
import { StatusPill } from "../../../ui/pill.tsx";
import { ChoiceCard, ChoiceGrid } from "../../choice-card.tsx";
import type { Recipe } from "./recipe.ts";

interface GlyphProps {
  glyph: string;
  color: string;
}

export const RecipeGlyph = ({ glyph, color }: GlyphProps) => (
  <span
    aria-hidden="true"
    style={{ background: color }}
    className="flex size-8 shrink-0 items-center justify-center rounded-md font-semibold text-white inset-ring inset-ring-white/15"
  >
    {glyph}
  </span>
);

interface RecipePickerProps<R extends Recipe> {
  title: string;
  recipes: readonly R[];
  onPick: (recipe: R) => void;
}

export const RecipePicker = <R extends Recipe>(props: RecipePickerProps<R>) => (
  <section aria-label={props.title}>
    <h2 className="mb-2 text-lead">{props.title}</h2>
    <ChoiceGrid>
      {props.recipes.map((recipe) => (
        <ChoiceCard
          key={recipe.id}
          tile={<RecipeGlyph {...recipe} />}
          title={
            <span className="flex flex-wrap items-center gap-1.5">
              {recipe.name}
              {recipe.viaZapier && <StatusPill tone="warning">Needs Zapier</StatusPill>}
            </span>
          }
          about={recipe.does}
          onClick={() => props.onPick(recipe)}
        />
      ))}
    </ChoiceGrid>
  </section>
);

export const RecipeHeader = ({ recipe }: { recipe: Recipe & { fills?: readonly string[] } }) => (
  <div className="flex gap-3">
    <RecipeGlyph {...recipe} />
    <div className="min-w-0">
      <h2 className="text-lead">{recipe.name}</h2>
      <p className="text-second">{recipe.blurb}</p>
      {recipe.fills && (
        <ul className="mt-1.5 flex flex-wrap gap-x-4 gap-y-0.5 text-small">
          {recipe.fills.map((what) => (
            <li
              key={what}
              className="text-second before:mr-1.5 before:text-success before:content-['✓']"
            >
              {what}
            </li>
          ))}
        </ul>
      )}
    </div>
  </div>
);

export function RecipeSteps({ recipe, url }: { recipe: Recipe; url?: string }) {
  const snippet = recipe.snippet?.replace("{{URL}}", () => url ?? "<your inbound link>");
  async function copy() {
    if (await copyToClipboard(snippet ?? "")) toast.success("Copied");
    else toast.error("Could not copy");
  }
  return (
    <section>
      <h3 className="mb-1 font-semibold">On the {recipe.name} side</h3>
      <ol className="list-decimal pl-5 text-second marker:text-muted">
        {recipe.steps.map((step) => (
          <li key={step} className="py-0.5">
            {step}
          </li>
        ))}
      </ol>
      {snippet && (
        <>
          <div className="mt-3 mb-1 flex items-center justify-between">
            <h4 className="font-medium text-second text-small">The snippet</h4>
            <CardAction onClick={copy}>Copy</CardAction>
          </div>
          <pre className="overflow-x-auto rounded-md bg-quiet p-3 font-mono text-small">
            {snippet}
          </pre>
        </>
      )}
    </section>
  );
}
