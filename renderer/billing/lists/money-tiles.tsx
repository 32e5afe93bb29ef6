import type { ByCurrency } from "../../../domain/api/billing/documents.ts";
import { formatMinor } from "../../../domain/money.ts";
import { classes } from "../../ui/classes.ts";
import { IconTile, type IconType, type TileColour } from "../../ui/icon.tsx";
import { currencyTotals } from "../../ui/money.ts";

interface MoneyTilesProps {
  sums: ByCurrency | undefined;
  icon: IconType;
  colour: TileColour;
  label: string;
  noteOf: (currency: string) => { text: string; warns: boolean };
}

export const MoneyTiles = ({ sums = {}, icon, colour, label, noteOf }: MoneyTilesProps) =>
  currencyTotals(sums).map(([currency, minor]) => {
    const { text, warns } = noteOf(currency);
    return (
      <div
        key={currency}
        className="flex h-14 w-66 shrink-0 items-center gap-3 rounded-lg border border-line px-2.5"
      >
        <IconTile icon={icon} size={32} colour={colour} />
        <span className="min-w-0">
          <span className="block truncate text-second text-small">
            {label} · {currency}
          </span>
          <span className="flex items-baseline gap-2 whitespace-nowrap">
            <span className={classes("text-lead", warns && "text-warning")}>
              {formatMinor(minor, currency)}
            </span>
            <span className="truncate text-[12.5px] text-second">{text}</span>
          </span>
        </span>
      </div>
    );
  });
