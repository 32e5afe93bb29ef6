import { fromMinorPreview } from "../../../domain/money.ts";
import { quoteDeposit } from "../../../domain/totals.ts";
import { withoutPercentSign } from "../amounts.ts";
import { Charges } from "./charges.tsx";
import { Taxes } from "./taxes-panel.tsx";
import type { EditorState } from "./use-editor.ts";

export function TotalsPanel({ editor }: { editor: EditorState }) {
  const { kind, values, totals } = editor;
  const { currency, deposit } = values;
  const money = (minor: number) => `${currency} ${fromMinorPreview(minor, currency)}`;
  const depositMinor =
    kind === "quote" && deposit.kind !== "none"
      ? quoteDeposit(
          totals.totalMinor,
          { [deposit.kind]: withoutPercentSign(deposit.text) || "0" },
          currency,
        )
      : 0;
  return (
    <section aria-label="Totals" className="w-127 max-w-full shrink-0 max-lg:self-end">
      <div className="flex pr-9">
        <span className="flex-1">Subtotal</span>
        <output>{money(totals.subtotalMinor)}</output>
      </div>
      {totals.discountMinor > 0 && (
        <p className="text-muted text-small">
          Line discounts of {money(totals.discountMinor)} are already taken off.
        </p>
      )}
      <Charges editor={editor} />
      <Taxes editor={editor} />
      <div className="mt-2.5 flex border-edge border-t pt-3 pr-9 text-heading">
        <span className="flex-1">Total</span>
        <output aria-label="Total">{money(totals.totalMinor)}</output>
      </div>
      {depositMinor > 0 && (
        <div className="mt-1 flex pr-9 text-muted">
          <span className="flex-1">Deposit to accept</span>
          <output>{money(depositMinor)}</output>
        </div>
      )}
      {totals.totalMinor < 0 && (
        <p role="alert" className="mt-1 text-small text-warning">
          This total is below zero — the discounts come to more than the items.
        </p>
      )}
    </section>
  );
}
