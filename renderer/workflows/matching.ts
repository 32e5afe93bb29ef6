/** What is suggested while somebody types something that may also stand as it is. */
import { foldText } from "../../domain/text.ts";

const MOST_SUGGESTED = 50;

/** What holds the typed text, as long as it isn't one of them already. */
export function matching(suggestions: readonly string[], typed: string) {
  const sought = foldText(typed.trim());
  if (suggestions.some((one) => foldText(one) === sought)) return [];
  return suggestions
    .filter((one) => foldText(one).includes(sought))
    .slice(0, MOST_SUGGESTED)
    .map((one) => ({ id: one, label: one }));
}
