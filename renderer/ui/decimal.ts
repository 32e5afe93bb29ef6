/** Number fields (`inputMode="decimal"`) for users whose language writes fractions with a comma. */
import { type ComponentProps, useState } from "react";
import {
  type AmountFormat,
  hasAmbiguousPoint,
  toUnambiguousText,
  writesCommaFractions,
} from "../../domain/typed.ts";

/**
 * The page gets "120.50" for a typed "120,50", as the service expects it. The field shows the typed text until the user
 * leaves it. `TextInput` and `RestingInput` use this hook.
 */
export function useDecimal(input: ComponentProps<"input">): ComponentProps<"input"> {
  const [typed, setTyped] = useState<string | null>(null);
  const { inputMode, value, onChange, onBlur } = input;
  if (inputMode !== "decimal") return input;
  return {
    ...input,
    value: typed !== null && plainNumber(typed) === value ? typed : value,
    onChange(event) {
      const { target } = event;
      setTyped(target.value);
      onChange?.({ ...event, target: { ...target, value: plainNumber(target.value) } });
    },
    onBlur(event) {
      setTyped(null);
      onBlur?.(event);
    },
  };
}

/** Turns "1.234,50" into "1234.50". Returns unclear text unchanged. */
export function plainNumber(typed: string): string {
  const [, whole = "", fraction, percent = ""] = NUMBER.exec(typed.trim()) ?? [];
  const isSure = fraction !== undefined || /\d\s\d|\..*\./.test(whole);
  if (!isSure || !writesCommaFractions()) return typed;
  const digits = whole.replace(/[.\s]/g, "");
  return (fraction === undefined ? digits : withClearPoint(`${digits}.${fraction}`)) + percent;
}

const NUMBER = /^(-?\d{0,3}(?:[.\s]?\d{3})*)(?:,(\d*))?(\s*%?)$/;

/** Writes one and a half as "1.5000", because with decimal commas "1.500" would be read as 1500. */
export const withClearPoint = (number: string): string =>
  writesCommaFractions() ? toUnambiguousText(number) : number;

/** Makes `readAmount` and `readTypedNumber` read "1.500" as the user's language does. */
export const asUserWrites = (currency?: string): AmountFormat => ({
  currency,
  isPointThousands: writesCommaFractions(),
});

/** With decimal commas, "1.500" could be either number: asks the user which one they mean. */
export function pointFault(text: string, currency?: string): string | null {
  if (!hasAmbiguousPoint(text, currency) || !writesCommaFractions()) return null;
  const [whole, fraction] = ["", ","].map((mark) => text.trim().replace(".", mark));
  return `Write ${whole}, or ${fraction} for a fraction`;
}
