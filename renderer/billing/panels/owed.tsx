/** What a customer still owes, among the figures of their page. */
import { formatMoneyMinor } from "../../../domain/money.ts";
import { FigureTile } from "../../records/page/header.tsx";
import type { RecordPartProps } from "../../stores/record-parts.ts";
import { countOf } from "../../ui/counts.ts";
import { currencyTotals } from "../../ui/money.ts";
import { useLoad } from "../../ui/use-load.ts";
import { owedBy } from "./customer.ts";

export function OwedFigure({ record }: RecordPartProps) {
  const load = useLoad(() => owedBy(record), [record], { keep: true });
  if (load.state !== "there") {
    return <FigureTile label="Outstanding" value={load.state === "loading" ? "…" : "Unknown"} />;
  }
  const { outstanding, overdue_by_currency, status_totals } = load.value;
  const [first, ...others] = currencyTotals(outstanding);
  if (!first) return <FigureTile label="Outstanding" value="—" note="nothing owed" />;
  const late = Object.values(overdue_by_currency).reduce((sum, count) => sum + count, 0);
  const note = [
    late > 0 ? `${late.toLocaleString()} overdue` : countOf(status_totals.outstanding, "invoice"),
    others.length > 0 && `+ ${others.map(([currency]) => currency).join(", ")}`,
  ];
  return (
    <FigureTile
      label="Outstanding"
      value={formatMoneyMinor(first[1], first[0])}
      note={note.filter(Boolean).join(" · ")}
      tone="warning"
    />
  );
}
