import { CircleCheck, Layers, TriangleAlert } from "lucide-react";
import type { ImportResult } from "../../../bridge/contract/import.ts";
import { countOf } from "../../ui/counts.ts";

interface ImportResultStepProps {
  result: ImportResult;
  otherSheets: string[];
  importedSheet?: string;
}

const MAX_WARNINGS = 5;

export function ImportResultStep({ result, otherSheets, importedSheet }: ImportResultStepProps) {
  const { created, updated, skipped, namedByPhone = 0, customFieldWarnings = [], errors } = result;
  const head = headOf(result);
  const Icon = head.isGood ? CircleCheck : TriangleAlert;
  const figures = [
    ["Created", created],
    ["Updated", updated],
    ["Skipped", skipped],
    ...(namedByPhone > 0 ? [["Named by phone", namedByPhone] as const] : []),
  ] as const;
  return (
    <div className="flex flex-col gap-4">
      <div role="status" className="flex gap-2.5">
        <Icon size={16} className={head.isGood ? "mt-0.5 text-success" : "mt-0.5 text-warning"} />
        <div>
          <h3 className="text-lead">{head.title}</h3>
          <p className="text-second">{head.text}</p>
        </div>
      </div>
      {otherSheets.length > 0 && <OtherSheets others={otherSheets} imported={importedSheet} />}
      <dl className="grid grid-cols-2 gap-4">
        {figures.map(([label, count]) => (
          <div key={label}>
            <dt className="text-muted text-small">{label}</dt>
            <dd className="text-heading">{count.toLocaleString()}</dd>
          </div>
        ))}
      </dl>
      {customFieldWarnings.length > 0 && (
        <p className="text-second">
          These custom fields no longer exist, so those columns were not imported:{" "}
          {customFieldWarnings.join(", ")}. Everything else went in.
        </p>
      )}
      {errors.length > 0 && (
        <section className="rounded-md bg-warning/8 px-3 py-2.5">
          <h4 className="font-semibold text-warning">{countOf(errors.length, "warning")}</h4>
          <ul className="flex flex-col gap-1">
            {errors.slice(0, MAX_WARNINGS).map((text, i) => (
              <li key={i}>{text}</li>
            ))}
            {errors.length > MAX_WARNINGS && (
              <li className="text-second">…and {errors.length - MAX_WARNINGS} more.</li>
            )}
          </ul>
        </section>
      )}
    </div>
  );
}

function headOf({ created, updated, skipped, isIncomplete }: ImportResult) {
  if (isIncomplete) {
    return {
      isGood: false,
      title: "The import stopped half-way.",
      text: "What is in so far stays. Import the same file again to add the rest.",
    };
  }
  if (created + updated > 0) {
    return { isGood: true, title: "Import complete.", text: "Your contacts are ready." };
  }
  const rows = countOf(skipped, "row was", "rows were");
  return {
    isGood: false,
    title: "Nothing was imported.",
    text:
      skipped > 0
        ? `All ${rows} skipped. A row needs a name, an email or a phone number in the columns you matched. Check which column you matched to Name, Email and Phone, and import again.`
        : "The file had no rows to import.",
  };
}

function OtherSheets({ others, imported }: { others: string[]; imported?: string }) {
  const [first] = others;
  const isOne = others.length === 1;
  return (
    <div className="flex gap-2.5 rounded-md bg-fill px-3 py-2.5">
      <Layers size={16} className="mt-0.5 text-second" />
      <div>
        <p className="font-medium">
          Imported sheet{imported && ` "${imported}"`} — {countOf(others.length, "other sheet")}{" "}
          skipped.
        </p>
        <p className="text-second">
          Want to import {isOne ? `"${first}"` : "the other sheets"} too? Run the import again and
          pick {isOne ? "that sheet" : "a different sheet"}.
        </p>
      </div>
    </div>
  );
}
