/** Where somebody else has saved the same since a form was opened: what they have, and the choice between both. */
import { FormNotice } from "../../ui/form.tsx";
import type { SharedForm } from "./use-shared-form.ts";

const LONGEST = 200;

export function TheirChanges({
  form,
}: {
  form: Pick<SharedForm<object>, "theirs" | "takeTheirs">;
}) {
  const theirs = Object.values(form.theirs);
  if (theirs.length === 0) return null;
  const told = theirs.map(inWords).filter(Boolean).join(", ");
  return (
    <FormNotice tone="danger">
      Somebody else has changed the same meanwhile{told && `: ${told}`}. Save again to keep yours,
      or{" "}
      <button type="button" onClick={form.takeTheirs} className="font-medium underline">
        take theirs
      </button>
      .
    </FormNotice>
  );
}

/** Rows and the like are seen once they are taken. */
function inWords(value: unknown): string | null {
  if (typeof value === "boolean") return value ? "on" : "off";
  if (value === null || value === "") return "left blank";
  if (typeof value === "object") return null;
  const text = `${value}`;
  return `“${text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text}”`;
}
