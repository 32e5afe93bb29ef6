import { Plus, RefreshCw, X } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { IconButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { AS_TYPED, SelectInput, TextInput } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { BASE_CURRENCIES, currencyName } from "../currencies.ts";
import type { TabProps } from "./page.tsx";
import { type RateRow, rateFault, rateRow } from "./values.ts";

export function CurrenciesTab({ form, isGuess }: TabProps) {
  const { values, set } = form;
  const base = values.default_currency;
  return (
    <>
      <SettingsSection
        title="Your base currency"
        sub="What you're paid in at home. New invoices start in it, and other currencies' rates are quoted against it."
      >
        <SelectInput
          aria-label="Your base currency"
          value={base}
          onChange={({ target }) => set({ default_currency: target.value })}
          className="max-w-90"
        >
          {[...new Set([base, ...BASE_CURRENCIES])].map((code) => (
            <option key={code} value={code}>
              {code} — {currencyName(code)}
            </option>
          ))}
        </SelectInput>
        {isGuess && (
          <p className="mt-1 text-small text-warning">
            We guessed this from your account — check it and save.
          </p>
        )}
      </SettingsSection>
      <Rates form={form} />
    </>
  );
}

function Rates({ form }: Pick<TabProps, "form">) {
  const { values, set, start, rebase } = form;
  const { currencies: rows, default_currency: base } = values;
  const [isRefreshing, setRefreshing] = useState(false);

  async function refresh() {
    setRefreshing(true);
    try {
      const { currencies } = await apiClient.invoiceSettings.refreshRates();
      const latest = currencies.map(rateRow);
      rebase({ ...start, currencies: latest }, start);
      set((now) => ({ currencies: withLatestRates(now.currencies, latest) }));
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not refresh rates"));
    }
    setRefreshing(false);
  }

  return (
    <SettingsSection
      title="Currencies you bill in"
      sub={`Looked up automatically against your base currency (${base}), and editable whenever you like. A rate is frozen onto an invoice when you issue it, so it never changes what someone already owes.`}
    >
      {rows.length === 0 && (
        <p className="mb-3 text-muted">
          None yet. Add a currency and the rate fills itself in — you only need this if you bill the
          same work in more than one currency.
        </p>
      )}
      {rows.length > 0 && (
        <ul className="mb-3 rounded-lg border border-line">
          {rows.map((row) => (
            <Rate
              key={row.key}
              row={row}
              base={base}
              onChange={(changes) =>
                set({
                  currencies: rows.map((existing) =>
                    existing === row ? { ...existing, ...changes } : existing,
                  ),
                })
              }
              onRemove={() => set({ currencies: rows.filter((existing) => existing !== row) })}
            />
          ))}
        </ul>
      )}
      <div className="flex gap-2">
        <SecondaryButton icon={Plus} onClick={() => set({ currencies: [...rows, newRow()] })}>
          Add a currency
        </SecondaryButton>
        {rows.length > 0 && (
          <SecondaryButton icon={RefreshCw} disabled={isRefreshing} onClick={refresh}>
            {isRefreshing ? "Refreshing…" : "Refresh rates"}
          </SecondaryButton>
        )}
      </div>
      <p className="mt-4 text-muted text-small">
        Rates come from a public exchange-rate feed and refresh when you ask them to. Type over one
        and it becomes yours — refreshing will leave it alone until you switch it back to automatic.
        Invoicing in a currency that isn't even listed still works; the rate is looked up at that
        moment. A saved item with its own price in a currency uses that price and ignores the rate,
        because a price you chose beats one that was calculated.
      </p>
    </SettingsSection>
  );
}

const newRow = (): RateRow => ({
  key: crypto.randomUUID(),
  currency: "",
  rate: "",
  isManual: false,
});

/** Takes over the latest rates. Rows that aren't stored yet stay. */
function withLatestRates(rows: readonly RateRow[], latest: readonly RateRow[]): RateRow[] {
  const codes = new Set(rows.map(({ currency }) => currency));
  return [
    ...rows.map((row) => {
      const known = latest.find(({ currency }) => currency === row.currency);
      return known ? { ...known, key: row.key } : row;
    }),
    ...latest.filter(({ currency }) => !codes.has(currency)),
  ];
}

interface RateProps {
  row: RateRow;
  base: string;
  onChange: (changes: Partial<RateRow>) => void;
  onRemove: () => void;
}

function Rate({ row, base, onChange, onRemove }: RateProps) {
  const { currency, rate, isManual } = row;
  const fault = rateFault(row);
  return (
    <li className="flex min-h-12 flex-wrap items-center gap-x-3 gap-y-1 border-line border-t px-4 py-1.5 first:border-t-0">
      <span className="w-12 text-second">1 {base} =</span>
      <TextInput
        aria-label={`What one ${base} buys`}
        inputMode="decimal"
        placeholder="looked up"
        value={rate}
        aria-invalid={fault !== null}
        onChange={({ target }) => onChange({ rate: target.value, isManual: true })}
        className="w-28!"
      />
      <TextInput
        {...AS_TYPED}
        aria-label="Currency"
        placeholder="USD"
        autoFocus={!currency}
        value={currency}
        onChange={({ target }) => onChange({ currency: target.value.toUpperCase().slice(0, 3) })}
        className="w-18!"
      />
      <span className="min-w-0 flex-1 text-second text-small">
        {isManual ? (
          <button
            type="button"
            title="Clear it and look the rate up again on save"
            onClick={() => onChange({ rate: "", isManual: false })}
            className="font-medium hover:underline"
          >
            yours — use automatic
          </button>
        ) : (
          "automatic"
        )}
      </span>
      <IconButton
        icon={X}
        size={28}
        label={`Remove ${currency || "currency"}`}
        onClick={onRemove}
      />
      {fault && (
        <p role="alert" className="w-full text-danger text-small">
          {fault}
        </p>
      )}
    </li>
  );
}
