/** Shows what somebody else has saved in the same fields while the form was open, and lets the user choose. */
import { FormNotice } from "../../ui/form.tsx";
import type { SharedForm } from "./use-shared-form.ts";

const MAX_LENGTH = 200;

export function TheirChanges({
  form,
}: {
  form: Pick<SharedForm<object>, "theirs" | "takeTheirs">;
}) {
  const theirs = Object.values(form.theirs);
  if (theirs.length === 0) return null;
  const description = theirs.map(inWords).filter(Boolean).join(", ");
  return (
    <FormNotice tone="danger">
      Somebody else has changed the same meanwhile{description && `: ${description}`}. Save again to
      keep yours, or{" "}
      <button type="button" onClick={form.takeTheirs} className="font-medium underline">
        take theirs
      </button>
      .
    </FormNotice>
  );
}

/** Returns null for lists and objects, which are too long to show here. */
function inWords(value: unknown): string | null {
  if (typeof value === "boolean") return value ? "on" : "off";
  if (value === null || value === "") return "left blank";
  if (typeof value === "object") return null;
  const text = `${value}`;
  return `“${text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH)}…` : text}”`;
}
