import { ChevronDown, Plus } from "lucide-react";
import type { InvoiceTax } from "../../../domain/api/billing/documents.ts";
import { fromMinorPreview } from "../../../domain/money.ts";
import { CardAction } from "../../ui/card.tsx";
import { RestingInput } from "../../ui/input.tsx";
import { Menu } from "../../ui/menu.tsx";
import { taxRateFault } from "./payload.ts";
import { RowRemover, TOTAL_COLUMNS } from "./rows.tsx";
import { withoutTax, withTax, withTaxesOf, withTaxText } from "./tax-changes.ts";
import { MAX_TAXES, PROVINCES } from "./taxes.ts";
import { TheirVersion } from "./their-version.tsx";
import type { EditorState } from "./use-editor.ts";

export function Taxes({ editor }: { editor: EditorState }) {
  const { kind, values, edit, profile, isExempt, presets, totals, hasTriedSaving } = editor;
  const { taxes, currency } = values;
  const amountOf = (id: string) => totals.taxRows.find((row) => row.id === id)?.minor ?? 0;
  return (
    <div className="mt-2.5 border-line border-t pt-2">
      <div className="flex h-7 items-center pr-9">
        <h2 className="flex-1 font-semibold">Taxes</h2>
        <Menu
          align="end"
          width={320}
          trigger={
            <CardAction aria-label="Fill the taxes for a province">
              Fill for a province… <ChevronDown size={12} />
            </CardAction>
          }
          items={PROVINCES.map(({ label, taxes }) => ({
            label,
            note: taxes.map(([name, rate]) => `${name} ${rate}%`).join(" + "),
            onClick: () => edit((now) => withTaxesOf(now, taxes)),
          }))}
        />
      </div>
      {isExempt && (
        <p className="text-muted text-small">
          This customer is tax-exempt{profile?.tax_id && ` (${profile.tax_id})`}, so no tax is
          charged.
        </p>
      )}
      <ul>
        {taxes.map((tax) => (
          <Tax
            key={tax.id}
            tax={tax}
            hasTriedSaving={hasTriedSaving}
            amount={isExempt ? "—" : `${currency} ${fromMinorPreview(amountOf(tax.id), currency)}`}
            onType={(typed) => edit((now) => withTaxText(now, tax.id, typed))}
            onRemove={() => edit((now) => withoutTax(now, tax.id))}
          />
        ))}
      </ul>
      {taxes.length === 0 && !isExempt && <p className="text-muted">No tax on this {kind}.</p>}
      <TheirVersion editor={editor} part="taxes" />
      {taxes.length < MAX_TAXES && (
        <div className="-ml-1.5 mt-1 flex gap-4">
          <CardAction
            icon={Plus}
            onClick={() => edit((now) => withTax(now, { name: "", rate: "" }))}
          >
            Add tax
          </CardAction>
          {presets.length > 0 && (
            <Menu
              trigger={
                <CardAction aria-label="Add a saved tax">
                  Add a saved tax… <ChevronDown size={12} />
                </CardAction>
              }
              items={presets.map((preset) => ({
                label: preset.name,
                note: `${preset.rate}%`,
                onClick: () => edit((now) => withTax(now, preset)),
              }))}
            />
          )}
        </div>
      )}
    </div>
  );
}

interface TaxProps {
  tax: InvoiceTax;
  /** True after the first try to save. From then on, a missing rate is shown as an error. */
  hasTriedSaving: boolean;
  amount: string;
  onType: (typed: Partial<Pick<InvoiceTax, "name" | "rate">>) => void;
  onRemove: () => void;
}

function Tax({ tax, hasTriedSaving, amount, onType, onRemove }: TaxProps) {
  const name = tax.name.trim();
  const isMissing = hasTriedSaving && !tax.rate.trim();
  const fault = isMissing ? "It needs a rate, like 5 or 9.975" : taxRateFault(tax.rate);
  return (
    <li className={`${TOTAL_COLUMNS} group py-0.5`}>
      <RestingInput
        aria-label="Tax name"
        placeholder="Name, e.g. GST"
        autoFocus={!tax.name && !tax.rate}
        value={tax.name}
        onChange={({ target }) => onType({ name: target.value })}
        className="h-7!"
      />
      <span className="flex items-center pl-8">
        <RestingInput
          aria-label={`${name || "Tax"} rate`}
          aria-invalid={fault !== null}
          inputMode="decimal"
          placeholder="0"
          value={tax.rate}
          onChange={({ target }) => onType({ rate: target.value })}
          className="field-sizing-content h-7! w-auto! min-w-7 max-w-20"
        />
        %
      </span>
      <output className="whitespace-nowrap pt-1.25 text-right">{amount}</output>
      <RowRemover label={`Remove ${name || "tax"}`} onClick={onRemove} />
      {fault && (
        <p role="alert" className="col-span-full pb-1 text-danger text-small">
          {fault}
        </p>
      )}
    </li>
  );
}
