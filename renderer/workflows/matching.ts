import { foldText } from "../../domain/text.ts";

const MAX_SUGGESTIONS = 50;

/** Returns the suggestions that contain the typed text. Returns none if the text already is one of them. */
export function matching(suggestions: readonly string[], typed: string) {
  const sought = foldText(typed.trim());
  if (suggestions.some((suggestion) => foldText(suggestion) === sought)) return [];
  return suggestions
    .filter((suggestion) => foldText(suggestion).includes(sought))
    .slice(0, MAX_SUGGESTIONS)
    .map((suggestion) => ({ id: suggestion, label: suggestion }));
}
