/** What a customer's deals may still bring, and what they brought. */
import type { Deal } from "../../../domain/api/deals.ts";
import { countOf } from "../../ui/counts.ts";
import { formatCents } from "../../ui/money.ts";
import { isOpen } from "../pipelines.ts";
import { FigureTile } from "./header.tsx";

export function DealFigures({ deals }: { deals: readonly Deal[] }) {
  const open = deals.filter(isOpen);
  const won = deals.filter((deal) => deal.is_won);
  const sum = (some: readonly Deal[]) => some.reduce((total, deal) => total + deal.value_cents, 0);
  return (
    <>
      <FigureTile
        label="Open deals"
        value={sum(open) ? formatCents(sum(open)) : "—"}
        note={open.length > 0 ? countOf(open.length, "deal") : "none open"}
      />
      <FigureTile
        label="Lifetime value"
        value={formatCents(sum(won))}
        note={won.length > 0 ? `${won.length.toLocaleString()} won` : "no won deals"}
      />
    </>
  );
}
