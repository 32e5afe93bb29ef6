/** What the rows of lines, charges and taxes share. */
import { Check, X } from "lucide-react";
import type { InvoiceTax } from "../../../domain/api/billing/documents.ts";
import { distinctTaxName } from "../../../domain/invoices.ts";
import { withTick } from "../../../domain/line-taxes.ts";
import { IconButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { classes } from "../../ui/classes.ts";

/** The totals below the lines end at the same edges. */
export const LINE_COLUMNS =
  "grid grid-cols-[minmax(0,1fr)_88px_112px_96px_104px_112px_36px] px-(--content-inset) @max-[800px]:grid-cols-[minmax(0,1fr)_60px_84px_72px_100px_88px_36px]";

/** Label, taxes or rate, amount, remove button. The last three are as wide as in the lines. */
export const TOTAL_COLUMNS = "grid grid-cols-[minmax(0,1fr)_104px_112px_36px]";

/** Visible while the pointer or the focus is in the row (`group`). */
export const RowRemover = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <span className="pl-2">
    <IconButton
      icon={X}
      size={28}
      label={label}
      onClick={onClick}
      className="opacity-0 focus-visible:opacity-100 group-focus-within:opacity-100 group-hover:opacity-100"
    />
  </span>
);

interface TaxTicksProps {
  taxes: readonly InvoiceTax[];
  /** The ids of the taxes that the row carries. */
  carried: readonly string[];
  onChange: (carried: string[]) => void;
}

/** Shows small ticks. While the pointer or the focus is in the row (`group`), these become checkboxes. */
export const TaxTicks = ({ taxes, carried, onChange }: TaxTicksProps) => (
  <div className="flex flex-col items-start pl-8 text-left text-second">
    {taxes.length === 0 && <span className="pt-1.25 text-muted">—</span>}
    {taxes.map((tax) => (
      <span
        key={tax.id}
        className={classes(
          "relative flex w-full pt-1.25",
          !carried.includes(tax.id) &&
            "opacity-0 group-focus-within:opacity-100 group-hover:opacity-100",
        )}
      >
        <Check
          size={12}
          className="absolute top-2.25 left-0.5 group-focus-within:hidden group-hover:hidden"
        />
        <Checkbox
          checked={carried.includes(tax.id)}
          onChange={(isOn) => onChange(withTick(carried, tax, isOn, taxes))}
          label={<span className="block truncate">{distinctTaxName(tax, taxes) || "Tax"}</span>}
          className="min-w-0 max-w-full [&>span:first-child]:opacity-0 group-focus-within:[&>span:first-child]:opacity-100 group-hover:[&>span:first-child]:opacity-100"
        />
      </span>
    ))}
  </div>
);
