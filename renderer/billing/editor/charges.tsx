import { Plus } from "lucide-react";
import { CardAction } from "../../ui/card.tsx";
import { RestingInput } from "../../ui/input.tsx";
import { tidyAmount } from "../amounts.ts";
import { chargeFaults } from "./payload.ts";
import { RowRemover, TaxTicks, TOTAL_COLUMNS } from "./rows.tsx";
import { nextCharge } from "./tax-changes.ts";
import { TheirVersion } from "./their-version.tsx";
import type { EditorState } from "./use-editor.ts";
import type { EditorCharge } from "./values.ts";

export function Charges({ editor }: { editor: EditorState }) {
  const { values, edit, isExempt } = editor;
  const { charges, taxes, currency } = values;
  const add = (fields: Partial<EditorCharge>) =>
    edit((now) => ({ charges: [...now.charges, nextCharge(now, fields)] }));
  return (
    <>
      <ul className="mt-1">
        {charges.map((charge) => (
          <Charge
            key={charge.key}
            charge={charge}
            taxes={isExempt ? [] : taxes}
            currency={currency}
            onChange={(changes) =>
              edit({
                charges: charges.map((existing) =>
                  existing === charge ? { ...existing, ...changes } : existing,
                ),
              })
            }
            onRemove={() => edit({ charges: charges.filter((existing) => existing !== charge) })}
          />
        ))}
      </ul>
      <TheirVersion editor={editor} part="charges" />
      <div className="-ml-1.5 mt-1 flex gap-4">
        <CardAction icon={Plus} onClick={() => add({})}>
          Add charge
        </CardAction>
        <CardAction icon={Plus} onClick={() => add({ isDiscount: true, label: "Discount" })}>
          Add discount
        </CardAction>
      </div>
    </>
  );
}

interface ChargeProps {
  charge: EditorCharge;
  taxes: EditorState["values"]["taxes"];
  currency: string;
  onChange: (changes: Partial<EditorCharge>) => void;
  onRemove: () => void;
}

function Charge({ charge, taxes, currency, onChange, onRemove }: ChargeProps) {
  const { isDiscount, label, amount } = charge;
  const faults = chargeFaults(charge, currency);
  const fault = faults.label ?? faults.amount;
  return (
    <li className={`${TOTAL_COLUMNS} group py-0.5`}>
      <RestingInput
        aria-label={isDiscount ? "Discount" : "Charge"}
        aria-invalid={faults.label !== null}
        placeholder={isDiscount ? "Discount" : "Shipping"}
        autoFocus={!label}
        value={label}
        onChange={({ target }) => onChange({ label: target.value })}
        className="h-7!"
      />
      <TaxTicks taxes={taxes} carried={charge.taxes} onChange={(taxes) => onChange({ taxes })} />
      <span className="flex items-start justify-end pl-5.5">
        {isDiscount && <span className="mt-1.25 mr-2">−</span>}
        <RestingInput
          aria-label={`Amount of ${label || "this"}`}
          aria-invalid={faults.amount !== null}
          inputMode="decimal"
          placeholder="0.00"
          value={amount}
          onChange={({ target }) => onChange({ amount: target.value })}
          onBlur={() => onChange({ amount: tidyAmount(amount, currency) })}
          className="field-sizing-content h-7! w-auto! min-w-8 text-right"
        />
      </span>
      <RowRemover label="Remove charge" onClick={onRemove} />
      {fault && (
        <p role="alert" className="col-span-full pb-1 text-danger text-small">
          {fault}
        </p>
      )}
    </li>
  );
}
