import type { ReactNode } from "react";
import type { PreviewEntityReply } from "../../../domain/api/import.ts";
import { countOf } from "../../ui/counts.ts";
import { withDots } from "../joined.tsx";
import type { Entity } from "./columns.ts";

interface EntityPreviewProps extends Partial<PreviewEntityReply> {
  entity: Entity;
}

export function EntityPreview({ entity, sample = [], ...counts }: EntityPreviewProps) {
  return (
    <>
      <p>{withDots(planOf(entity, counts))}</p>
      {warningsOf(counts).map((text) => (
        <p key={text} className="text-warning">
          {text}
        </p>
      ))}
      {sample.map((record, i) => (
        <p key={i} className="truncate text-muted">
          {Object.values(record).filter(Boolean).join(" · ")}
        </p>
      ))}
    </>
  );
}

function planOf(entity: Entity, counts: Partial<PreviewEntityReply>): ReactNode[] {
  const { create = 0, update, skip = 0, repeats_in_file, addresses, new_companies } = counts;
  const [noun, plural] = entity === "companies" ? ["company", "companies"] : ["deal", "deals"];
  const name = entity === "companies" ? "name" : "deal name";
  return [
    <>
      <strong>{create.toLocaleString()}</strong> new {create === 1 ? noun : plural}
    </>,
    update !== undefined && (
      <>
        <strong>{update.toLocaleString()}</strong>{" "}
        {entity === "companies" ? "existing updated (matched by name)" : "already there"}
      </>
    ),
    skip > 0 && `${countOf(skip, "row")} with no ${name} skipped`,
    repeats_in_file && `${countOf(repeats_in_file, "repeated name")}, merged`,
    addresses &&
      `${countOf(addresses, "address", "addresses")} added (a company that has one keeps it)`,
    new_companies && countOf(new_companies, "new company", "new companies"),
  ];
}

function warningsOf(counts: Partial<PreviewEntityReply>): string[] {
  const { unknown_stages = [], contacts_not_found = 0, bad_values = 0, bad_dates = 0 } = counts;
  const isOne = (count: number) => count === 1;
  const warnings = [
    unknown_stages.length > 0 &&
      `Stages not found, so those deals go in your first open stage: ${unknown_stages.join(", ")}`,
    contacts_not_found > 0 &&
      `${countOf(contacts_not_found, "contact email matches", "contact emails match")} no contact; those deals are imported without a contact.`,
    bad_values > 0 &&
      `${countOf(bad_values, "value")} ${isOne(bad_values) ? "isn't" : "aren't"} a number and will be 0.`,
    bad_dates > 0 &&
      `${countOf(bad_dates, "close date")} ${isOne(bad_dates) ? "isn't" : "aren't"} a date and will be left blank.`,
    ...(counts.left_out ?? []),
  ];
  return warnings.filter((text) => text !== false);
}
