import { Check, Sheet } from "lucide-react";
import { classes } from "../../ui/classes.ts";
import { countOf } from "../../ui/counts.ts";
import { FileLine } from "./file-line.tsx";
import { fileNameOf } from "./source.ts";
import type { ContactImport } from "./use-contact-import.ts";

export function SheetStep({ run }: { run: ContactImport }) {
  const { file, sheets, isLoading, chooseSheet } = run;
  if (!file) return null;
  return (
    <div className="flex flex-col gap-4">
      <FileLine name={fileNameOf(file.source)} about={`${sheets.length} sheets · XLSX`} />
      <p className="text-second">
        This workbook has multiple sheets. Pick one to import — only the sheet you choose will be
        processed. To import a different sheet, run the import again and pick it then.
      </p>
      <div role="radiogroup" aria-label="Sheet" className="flex flex-col gap-2">
        {sheets.map(({ name, rowCount }, i) => (
          <label
            key={name}
            className={classes(
              "flex items-center gap-3 rounded-lg border px-4 py-3 transition-colors has-focus-visible:outline-2 has-focus-visible:outline-ink has-focus-visible:outline-offset-2",
              i === file.sheet ? "border-accent bg-accent-soft" : "border-edge hover:bg-quiet",
            )}
          >
            <input
              type="radio"
              name="sheet"
              className="sr-only"
              checked={i === file.sheet}
              disabled={isLoading}
              onChange={() => chooseSheet(i)}
            />
            <span
              className={classes(
                "flex size-4.5 items-center justify-center rounded-full border",
                i === file.sheet ? "border-accent bg-accent text-on-accent" : "border-edge-strong",
              )}
            >
              {i === file.sheet && <Check size={12} />}
            </span>
            <Sheet size={16} className="text-muted" />
            <span className="min-w-0 flex-1 truncate font-medium">{name}</span>
            <span className="text-muted">{countOf(rowCount, "row")}</span>
          </label>
        ))}
      </div>
      <p className="text-muted text-small">
        Row counts exclude the header row. Pick a sheet and click "Continue" to map its columns.
      </p>
    </div>
  );
}
