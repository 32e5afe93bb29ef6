/** Shows a colleague's version if both have changed the same rows, and lets the user choose. */
import type { EditorState } from "./use-editor.ts";

interface TheirVersionProps {
  editor: EditorState;
  part: "lines" | "charges" | "taxes";
}

export function TheirVersion({ editor, part }: TheirVersionProps) {
  const theirs = editor.theirs[part];
  if (!theirs) return null;
  const rows = theirs.map((row) => {
    if ("quantity" in row) return `${row.quantity} × ${row.name} at ${row.price}`;
    return "label" in row ? `${row.label} ${row.amount}` : `${row.name} ${row.rate}%`;
  });
  return (
    <p role="alert" className="py-2 text-danger text-small">
      Somebody else has changed the {part} meanwhile: {rows.join(", ") || "none are left"}. Save
      again to keep yours, or{" "}
      <button
        type="button"
        onClick={() => editor.takeTheirs(part)}
        className="font-medium underline"
      >
        take theirs
      </button>
      .
    </p>
  );
}
