/** What somebody else has saved while a form was open. */
import { formatPhone } from "../../ui/phone.ts";

/** The fields that both changed, with what stands there now; null for any other failure. */
export function changedMeanwhile<Fields extends object>(failure: unknown): Fields | null {
  const { code, present } = failure as { code?: string; present?: Fields };
  return code === "CHANGED" && present ? present : null;
}

/** The note under such a field. Saving again is a decision then. */
export function changedNote(present: unknown): string {
  const words = [present]
    .flat()
    .filter((one) => typeof one === "string" || typeof one === "number")
    // Other text stays as it is.
    .map((one) => formatPhone(String(one)));
  const what = words.join() ? `to “${words.join(", ")}”` : "meanwhile";
  return `Somebody else has changed this ${what}. Save again to keep yours.`;
}
