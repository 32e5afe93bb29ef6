/** Fields for numbers (`inputMode="decimal"`), where people write fractions with a comma. */
import { type ComponentProps, useState } from "react";
import { isPointed, type Reading, unmistakable, writesCommaFractions } from "../../domain/typed.ts";

/**
 * The page gets "120.50" for "120,50", as the service takes it, and the field shows what was typed until it is left.
 * Every such `TextInput` and `RestingInput` does so by itself.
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

/** "1.234,50" as "1234.50". What is no number, or could be two, stays as it is. */
export function plainNumber(typed: string): string {
  const [, whole = "", fraction, percent = ""] = NUMBER.exec(typed.trim()) ?? [];
  const isSure = fraction !== undefined || /\d\s\d|\..*\./.test(whole);
  if (!isSure || !writesCommaFractions()) return typed;
  const digits = whole.replace(/[.\s]/g, "");
  return (fraction === undefined ? digits : surely(`${digits}.${fraction}`)) + percent;
}

const NUMBER = /^(-?\d{0,3}(?:[.\s]?\d{3})*)(?:,(\d*))?(\s*%?)$/;

/** "1.500" as "1.5000" where it is one and a half: with three digits behind it, the point could stand between thousands. */
export const surely = (number: string): string =>
  writesCommaFractions() ? unmistakable(number) : number;

/** How `readAmount` and `readTypedNumber` are to read what the user types: "1.500" is what their language makes of it. */
export const asUserWrites = (currency?: string): Reading => ({
  currency,
  isPointThousands: writesCommaFractions(),
});

/** Where "1,5" is one and a half, "1.500" could be either: only the user knows. */
export function pointFault(text: string, currency?: string): string | null {
  if (!isPointed(text, currency) || !writesCommaFractions()) return null;
  const [whole, fraction] = ["", ","].map((mark) => text.trim().replace(".", mark));
  return `Write ${whole}, or ${fraction} for a fraction`;
}
