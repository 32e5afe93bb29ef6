/** An input for a currency code, which users type or choose from a list. */
import { type ComponentProps, useState } from "react";
import { Combobox } from "../ui/combobox.tsx";
import { matchesSearch } from "../ui/search.ts";
import { currencyOptions } from "./currencies.ts";

interface CurrencyFieldProps extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  value: string;
  /** Called only with a complete code. */
  onChange: (code: string) => void;
  /** The account's own currency. */
  base: string;
  /** The currencies with an exchange rate. */
  rated: readonly string[];
}

export function CurrencyField({ value, onChange, base, rated, ...input }: CurrencyFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const options = () =>
    currencyOptions(base, rated)
      .filter(({ code, label }) => !typed || matchesSearch([code, label], typed))
      .map(({ code, label }) => ({ id: code, label: code, detail: label }));
  function type(text: string) {
    const code = text.toUpperCase().slice(0, 3);
    setTyped(code);
    if (/^[A-Z]{3}$/.test(code)) onChange(code);
  }
  return (
    <Combobox
      {...input}
      allowsOther
      listWidth={264}
      value={typed ?? value}
      onText={type}
      onPick={({ id }) => {
        setTyped(null);
        onChange(id);
      }}
      find={options}
      onFocus={({ target }) => target.select()}
      onBlur={() => setTyped(null)}
    />
  );
}
