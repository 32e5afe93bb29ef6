import { formatMoneyMinor } from "../../../domain/money.ts";
import { FigureTile } from "../../records/page/header.tsx";
import type { RecordPartProps } from "../../stores/record-parts.ts";
import { countOf } from "../../ui/counts.ts";
import { currencyTotals } from "../../ui/money.ts";
import { useLoad } from "../../ui/use-load.ts";
import { owedBy } from "./customer.ts";

const WORDS = {
  contact: { label: "Outstanding", nothing: { value: "—", note: "nothing owed" } },
  company: { label: "Owed", nothing: { value: "Nothing", note: "No invoices waiting" } },
};

export function OwedFigure({ record }: RecordPartProps) {
  const { label, nothing } = WORDS[record.kind === "company" ? "company" : "contact"];
  const load = useLoad(() => owedBy(record), [record], { keep: true });
  if (load.state !== "loaded") {
    return <FigureTile label={label} value={load.state === "loading" ? "…" : "Unknown"} />;
  }
  const { outstanding, overdue_by_currency, status_totals } = load.value;
  const [first, ...others] = currencyTotals(outstanding);
  if (!first) return <FigureTile label={label} {...nothing} />;
  const late = Object.values(overdue_by_currency).reduce((sum, count) => sum + count, 0);
  const note = [
    late > 0 ? `${late.toLocaleString()} overdue` : countOf(status_totals.outstanding, "invoice"),
    others.length > 0 && `+${countOf(others.length, "more currency", "more currencies")}`,
  ];
  return (
    <FigureTile
      label={label}
      value={formatMoneyMinor(first[1], first[0])}
      note={note.filter(Boolean).join(" · ")}
      tone="warning"
    />
  );
}
