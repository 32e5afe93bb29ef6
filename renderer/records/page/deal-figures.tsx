/** The value of a customer's open and won deals. */
import type { ReactNode } from "react";
import type { Deal } from "../../../domain/api/deals.ts";
import { countOf } from "../../ui/counts.ts";
import { formatCents } from "../../ui/money.ts";
import { isOpen } from "../pipelines.ts";
import { FigureTile } from "./header.tsx";

const WORDS = {
  contact: { noneOpen: "none open", won: "Lifetime value", noneWon: "no won deals" },
  company: { noneOpen: "None open", won: "Won, all time", noneWon: "No won deals yet" },
};

interface DealFiguresProps {
  of: keyof typeof WORDS;
  deals: readonly Deal[];
  /** More figures, shown between the two. */
  children?: ReactNode;
}

export function DealFigures({ of, deals, children }: DealFiguresProps) {
  const words = WORDS[of];
  const open = deals.filter(isOpen);
  const won = deals.filter((deal) => deal.is_won);
  const sum = (some: readonly Deal[]) => some.reduce((total, deal) => total + deal.value_cents, 0);
  return (
    <>
      <FigureTile
        label="Open deals"
        value={sum(open) ? formatCents(sum(open)) : "—"}
        note={open.length > 0 ? countOf(open.length, "deal") : words.noneOpen}
      />
      {children}
      <FigureTile
        label={words.won}
        value={formatCents(sum(won))}
        note={won.length > 0 ? `${won.length.toLocaleString()} won` : words.noneWon}
      />
    </>
  );
}
