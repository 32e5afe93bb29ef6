/** Ready-made beginnings for connections with programs that people know. They only fill in a form and explain the other side. */
import type { InboundMapping, Json, MappingAction } from "../../../../domain/api/connections.ts";
import type { RecordEvent } from "../../../../domain/events.ts";
import { EMPTY_MAPPING } from "../../../../domain/workflows/mapping.ts";

export interface Recipe {
  id: string;
  name: string;
  /** One or two letters on a square of its colour. */
  glyph: string;
  color: string;
  /** In a line. */
  does: string;
  viaZapier?: boolean;
  blurb: string;
  /** What is to be done on the other side. */
  steps: readonly string[];
  /** For the other side. `{{URL}}` stands for the link. */
  snippet?: string;
}

export interface OutboundRecipe extends Recipe {
  urlTitle: string;
  urlHint: string;
  urlPlaceholder: string;
  /** "*" for all. */
  events: readonly RecordEvent[] | readonly ["*"];
}

export interface InboundRecipe extends Recipe {
  /** What arrives. */
  fills: readonly string[];
  /** From our fields to the sender's, for the contact that each post makes or finds. Without it, posts have our own shape. */
  mapping?: Record<string, string>;
  tag?: string;
  more?: readonly MappingAction[];
  /** The sender can't sign as these links expect it. */
  cantSign?: string;
}

/** Null where posts need no mapping. */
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
