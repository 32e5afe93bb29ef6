/** Handles saves that are refused because somebody else has changed the same fields. */
import { formatPhone } from "../../ui/phone.ts";

/** Returns the fields that both changed, with the values of the other person. Null for any other error. */
export function changedMeanwhile<Fields extends object>(failure: unknown): Fields | null {
  const { code, present } = failure as { code?: string; present?: Fields };
  return code === "CHANGED" && present ? present : null;
}

/** The note below such a field. If the user saves again, their value wins. */
export function changedNote(present: unknown): string {
  const words = [present]
    .flat()
    .filter((part) => typeof part === "string" || typeof part === "number")
    // Formats phone numbers, and leaves other text unchanged.
    .map((part) => formatPhone(String(part)));
  const what = words.join() ? `to “${words.join(", ")}”` : "meanwhile";
  return `Somebody else has changed this ${what}. Save again to keep yours.`;
}
