import { Clock, Plus } from "lucide-react";
import { useCallback, useDeferredValue, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { SavedItem } from "../../../domain/api/billing/saved.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { matchesSearch } from "../../ui/search.ts";
import { EditorRow, type ItemOption } from "./line.tsx";
import { type Pricing, priceOf } from "./pricing.ts";
import { LINE_COLUMNS } from "./rows.tsx";
import { unclearRates, withItem, withUnclearRate } from "./saved-item.ts";
import { nextLine } from "./tax-changes.ts";
import { TheirVersion } from "./their-version.tsx";
import { UnbilledTimeDialog } from "./unbilled-time.tsx";
import type { EditorState } from "./use-editor.ts";
import { type EditorLine, isNamed } from "./values.ts";

export function Lines({ editor }: { editor: EditorState }) {
  const { kind, values, edit, setup, pricing, prices, totals, isExempt } = editor;
  const { lines, taxes, currency, customer } = values;
  const list = useRef<HTMLUListElement>(null);
  const [addsTime, setAddsTime] = useState(false);
  const findItems = useMemo(() => itemFinder(pricing), [pricing]);
  const unclear = isExempt ? [] : unclearRates(values, setup);
  // Each key typed in a tax field changes all lines. So the field is drawn first, and the lines follow.
  const shownTaxes = useDeferredValue(isExempt ? NO_TAXES : taxes);
  const amounts = useDeferredValue(
    new Map(lines.map(({ key }, at) => [key, totals.lineTotals[at]])),
  );

  const change = useCallback(
    (key: string, changes: Partial<EditorLine>) =>
      edit((now) => ({
        lines: now.lines.map((line) => (line.key === key ? { ...line, ...changes } : line)),
      })),
    [edit],
  );
  /** The cursor goes to the line that takes its place. */
  const remove = useCallback(
    (key: string) => {
      let index = 0;
      flushSync(() =>
        edit((now) => {
          index = now.lines.findIndex((line) => line.key === key);
          return { lines: now.lines.filter((line) => line.key !== key) };
        }),
      );
      focusRow(list.current, index);
    },
    [edit],
  );
  const pickItem = useCallback(
    (key: string, item: SavedItem) => edit((now) => withItem(now, key, item, setup)),
    [edit, setup],
  );
  const charge = useCallback(
    (rate: string) => edit((now) => withUnclearRate(now, rate, setup)),
    [edit, setup],
  );
  function add() {
    flushSync(() => edit((now) => ({ lines: [...now.lines, nextLine(now)] })));
    focusRow(list.current, lines.length);
  }

  return (
    <section aria-label="Lines">
      <div
        className={`${LINE_COLUMNS} border-line border-y text-right font-medium text-second text-small [&>*]:py-2`}
      >
        <span className="text-left">Item</span>
        <span>Qty</span>
        <span>Rate</span>
        <span>Discount %</span>
        <span className="pl-8 text-left">Tax</span>
        <span>Amount</span>
      </div>
      <ul ref={list}>
        {lines.map((line, at) => (
          <EditorRow
            key={line.key}
            line={line}
            price={prices[at] ?? ""}
            amount={amounts.get(line.key) ?? 0}
            currency={currency}
            taxes={shownTaxes}
            findItems={findItems}
            hasItems={pricing.items.length > 0}
            unclearRate={unclear[at] ?? null}
            onChange={change}
            onItem={pickItem}
            onRate={charge}
            onRemove={lines.length > 1 ? remove : undefined}
          />
        ))}
      </ul>
      <div className="flex flex-wrap items-center justify-end gap-2 px-(--content-inset) pt-3">
        <div className="mr-auto">
          <TheirVersion editor={editor} part="lines" />
        </div>
        <SecondaryButton size="sm" icon={Plus} onClick={add}>
          Add line
        </SecondaryButton>
        {kind === "invoice" && customer && (
          <SecondaryButton size="sm" icon={Clock} onClick={() => setAddsTime(true)}>
            Add unbilled time
          </SecondaryButton>
        )}
      </div>
      {addsTime && customer && (
        <UnbilledTimeDialog
          customer={customer}
          currency={currency}
          exclude={lines.flatMap(({ timeEntry }) => timeEntry ?? [])}
          onClose={() => setAddsTime(false)}
          onAdd={(added) =>
            edit((now) => ({
              lines: [
                ...now.lines.filter((line) => !isBlank(line)),
                ...added.map((fields) => nextLine(now, fields)),
              ],
            }))
          }
        />
      )}
    </section>
  );
}

const NO_TAXES: [] = [];

const isBlank = (line: EditorLine) => !isNamed(line) && !line.price?.trim();

function focusRow(list: HTMLUListElement | null, index: number): void {
  const row = list?.children[index] ?? list?.lastElementChild;
  row?.querySelector("input")?.focus();
}

const itemFinder =
  (pricing: Pricing) =>
  (text: string): ItemOption[] =>
    pricing.items
      .filter(({ name, description }) => matchesSearch([name, description], text))
      .slice(0, 50)
      .map((item) => ({ id: item.id, label: item.name, detail: priceText(item, pricing), item }));

function priceText(item: SavedItem, pricing: Pricing): string {
  const { text, isConverted } = priceOf(item, pricing);
  const base = `${item.base_currency} ${item.unit_price}`;
  if (text === null) return `${base} — no ${pricing.currency} rate set`;
  return `${pricing.currency} ${text}${isConverted ? ` — converted from ${base}` : ""}`;
}
