/** While the user types in a line, the other lines aren't drawn again. */
import { type ChangeEvent, type ComponentProps, memo } from "react";
import type { InvoiceTax } from "../../../domain/api/billing/documents.ts";
import type { SavedItem } from "../../../domain/api/billing/saved.ts";
import { fromMinorPreview } from "../../../domain/money.ts";
import { classes } from "../../ui/classes.ts";
import { Combobox, type ComboboxOption } from "../../ui/combobox.tsx";
import { RestingInput } from "../../ui/input.tsx";
import { tidyAmount } from "../amounts.ts";
import { lineFaults } from "./payload.ts";
import { LINE_COLUMNS, RowRemover, TaxTicks } from "./rows.tsx";
import { taxesOn, untaxedBy } from "./tax-changes.ts";
import { type EditorLine, isNamed } from "./values.ts";

export interface ItemOption extends ComboboxOption {
  item: SavedItem;
}

interface EditorRowProps {
  line: EditorLine;
  price: string;
  /** In minor units, with taxes. */
  amount: number;
  currency: string;
  taxes: readonly InvoiceTax[];
  findItems: (text: string) => ItemOption[];
  hasItems: boolean;
  /** The tax rate of the saved item, if the user has to say whether it is charged. */
  unclearRate: string | null;
  onChange: (key: string, changes: Partial<EditorLine>) => void;
  onItem: (key: string, item: SavedItem) => void;
  onRate: (rate: string) => void;
  /** Undefined for the only line, which can't be removed. */
  onRemove?: (key: string) => void;
}

export const EditorRow = memo(function EditorRow(props: EditorRowProps) {
  const { line, price, amount, currency, taxes, findItems, hasItems, unclearRate } = props;
  const { onChange, onItem, onRate, onRemove } = props;
  const set = (changes: Partial<EditorLine>) => onChange(line.key, changes);
  const faults = lineFaults(line, price, currency);
  const isUnnamed = !isNamed(line) && price.trim() !== "";
  const notes = [
    faults.quantity && `Qty: ${faults.quantity}`,
    faults.price && `Rate: ${faults.price}`,
    faults.discountPercent && `Discount: ${faults.discountPercent}`,
  ].filter(Boolean);
  const number = (
    label: string,
    value: string,
    field: "quantity" | "price" | "discountPercent",
  ) => ({
    "aria-label": label,
    "aria-invalid": faults[field] !== null,
    inputMode: "decimal" as const,
    value,
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => set({ [field]: target.value }),
    className: "h-7! text-right",
  });

  return (
    <li
      // Lines out of sight aren't drawn.
      className={`${LINE_COLUMNS} group min-h-13 border-line border-b pt-px text-right [contain-intrinsic-height:auto_53px] [content-visibility:auto] [overflow-clip-margin:4px]`}
    >
      <div className="text-left">
        <Combobox<ItemOption>
          aria-label="Item"
          Field={NameInput}
          allowsOther
          placeholder="Description, or pick a saved item"
          value={line.name}
          // With another name, the line no longer belongs to the saved item, but its price stays.
          onText={(name) => set(line.item ? { name, item: null, price } : { name })}
          none={
            !hasItems &&
            !line.name &&
            "No saved items yet — just type what you're billing for. Settings → Invoicing → Saved items keeps the ones you repeat."
          }
          find={() => findItems(line.item ? "" : line.name)}
          onPick={({ item }) => onItem(line.key, item)}
        />
        <RestingInput
          aria-label="Extra detail"
          value={line.description}
          placeholder="Extra detail (optional)"
          onChange={({ target }) => set({ description: target.value })}
          className={classes(
            "-mt-1 mb-1.5 block h-5! text-second text-small [[aria-expanded=true]~&]:opacity-0",
            !line.description &&
              "placeholder:text-transparent group-focus-within:placeholder:text-muted group-hover:placeholder:text-muted",
          )}
        />
      </div>
      <div className="pl-5.5">
        <RestingInput {...number("Quantity", line.quantity, "quantity")} />
      </div>
      <div className="pl-5.5">
        <RestingInput
          {...number("Rate", price, "price")}
          placeholder="0.00"
          onBlur={() => {
            const tidy = tidyAmount(price, currency);
            if (tidy !== price && line.price !== null) set({ price: tidy });
          }}
        />
      </div>
      <div className="pl-5.5">
        <RestingInput
          {...number("Discount in percent", line.discountPercent, "discountPercent")}
          placeholder="—"
        />
      </div>
      <TaxTicks
        taxes={taxes}
        carried={taxesOn(line, taxes)}
        onChange={(carried) => set({ untaxed: untaxedBy(carried, taxes) })}
      />
      <output className="pt-1.25 font-semibold">{fromMinorPreview(amount, currency)}</output>
      {onRemove && <RowRemover label="Remove line" onClick={() => onRemove(line.key)} />}
      {notes.length > 0 && (
        <p role="alert" className="col-span-full pr-9 pb-2 text-danger text-small">
          {notes.join(" · ")}
        </p>
      )}
      {isUnnamed && (
        <p className="col-span-full pb-2 text-left text-small text-warning">
          Say what this is. A line without a name isn't billed.
        </p>
      )}
      {unclearRate && (
        <p className="col-span-full pb-2 text-left text-small text-warning">
          This item is saved with {unclearRate}% tax.{" "}
          <button
            type="button"
            onClick={() => onRate(unclearRate)}
            className="font-medium underline"
          >
            Charge {unclearRate}%
          </button>
        </p>
      )}
    </li>
  );
});

const NameInput = (input: ComponentProps<"input">) => (
  <RestingInput {...input} className="h-7! font-semibold placeholder:font-normal" />
);
