/** Shows what the import would do. The account service checks this before anything is written. */
import type { ReactNode } from "react";
import type { ImportResult } from "../../../bridge/contract/import.ts";
import type { Renamed } from "../../../domain/api/import.ts";
import { countOf } from "../../ui/counts.ts";
import { withDots } from "../joined.tsx";

interface ImportDryRunSummaryProps {
  check: ImportResult | null;
  error: string | null;
  /** The user may start the import before the check is done. */
  isImporting: boolean;
}

export function ImportDryRunSummary({ check, error, isImporting }: ImportDryRunSummaryProps) {
  return (
    // Keeps room for the usual three lines, so that nothing below moves when the result arrives.
    <div role="status" className="min-h-20 rounded-md bg-fill px-3 py-2.5">
      {check && <CheckResult {...check} />}
      {!check && isImporting && "Importing your contacts…"}
      {!check &&
        !isImporting &&
        (error === null
          ? "Checking your file against your contacts…"
          : `Couldn't check the file against your contacts: ${error}`)}
    </div>
  );
}

function CheckResult({ created, updated, skipped, preview, ...more }: ImportResult) {
  const { namedByPhone = 0, customFieldWarnings = [] } = more;
  const { repeats_in_file = 0, new_companies = 0, bad_emails = 0, renamed = [] } = preview ?? {};
  const parts: ReactNode[] = [
    <>
      <strong>{created.toLocaleString()}</strong> new {created === 1 ? "contact" : "contacts"}
    </>,
    <>
      <strong>{updated.toLocaleString()}</strong> existing updated (matched by email)
    </>,
    skipped > 0 && `${countOf(skipped, "empty row")} skipped`,
    repeats_in_file > 0 && `${countOf(repeats_in_file, "repeated email")} in the file, merged`,
    new_companies > 0 && countOf(new_companies, "new company", "new companies"),
  ];
  return (
    <>
      <p>{withDots(parts)}</p>
      {namedByPhone > 0 && <p className="text-second">{namedByPhoneText(namedByPhone)}</p>}
      {bad_emails > 0 && <p className="text-warning">{badEmailsText(bad_emails)}</p>}
      {renamed.length > 0 && <p className="text-warning">{renamedText(renamed)}</p>}
      {customFieldWarnings.length > 0 && (
        <p className="text-warning">
          Custom fields no longer there, values skipped: {customFieldWarnings.join(", ")}
        </p>
      )}
      <p className="text-muted">Nothing has been imported yet.</p>
    </>
  );
}

const namedByPhoneText = (rows: number) =>
  `${countOf(rows, "row has", "rows have")} no first name and no email, so ${rows === 1 ? "it's" : "they're"} named by phone number. A contact you already have with that number keeps its name; only its blank fields are filled in.`;

const MAX_NAMES = 5;

function renamedText(renamed: readonly Renamed[]): string {
  const names = renamed.slice(0, MAX_NAMES).map(({ from, to }) => `${from} → ${to}`);
  const more = renamed.length - names.length;
  const rest = more > 0 ? ` and ${more.toLocaleString()} more` : "";
  return `${countOf(renamed.length, "contact gets", "contacts get")} another name, by the email address: ${names.join(", ")}${rest}.`;
}

const badEmailsText = (emails: number) =>
  emails === 1
    ? "1 email isn't a valid address; that contact is imported without one."
    : `${emails.toLocaleString()} emails aren't valid addresses; those contacts are imported without one.`;
