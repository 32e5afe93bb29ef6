/** Recipes for webhooks of well-known programs. A recipe fills in the form and lists the steps in the other program. */
import type { InboundMapping, Json, MappingAction } from "../../../../domain/api/connections.ts";
import type { RecordEvent } from "../../../../domain/events.ts";
import { EMPTY_MAPPING } from "../../../../domain/workflows/mapping.ts";

export interface Recipe {
  id: string;
  name: string;
  /** One or two letters, shown on a square in `color`. */
  glyph: string;
  color: string;
  does: string;
  viaZapier?: boolean;
  blurb: string;
  /** What the user has to do in the other program. */
  steps: readonly string[];
  /** Code for the other program. `{{URL}}` is replaced by the link. */
  snippet?: string;
}

export interface OutboundRecipe extends Recipe {
  urlTitle: string;
  urlHint: string;
  urlPlaceholder: string;
  /** "*" means all events. */
  events: readonly RecordEvent[] | readonly ["*"];
}

export interface InboundRecipe extends Recipe {
  /** Tells the user what each post fills in. */
  fills: readonly string[];
  /** Maps fields of the contact to paths in the post. Without a mapping, posts have to use Halvery's own format. */
  mapping?: Record<string, string>;
  tag?: string;
  more?: readonly MappingAction[];
  /** Set if the sender can't sign its posts in the expected way. Explains that to the user. */
  cantSign?: string;
}

/** Returns null if posts need no mapping. */
export function recipeToMapping({ mapping, tag, more = [] }: InboundRecipe): InboundMapping | null {
  if (!mapping) return null;
  if (Object.keys(mapping).length === 0) return EMPTY_MAPPING;
  const fixed: Record<string, Json> = tag ? { tags: [tag] } : {};
  return {
    actions: [{ event: "contact.find_or_create", fields: mapping, static: fixed }, ...more],
  };
}

export const recipeById = <R extends Recipe>(recipes: readonly R[], id: string): R | undefined =>
  recipes.find((recipe) => recipe.id === id);
