/**
 * Each function returns the text for the line under a field, or null if the number is fine. Decimal commas arrive here
 * as points (`ui/decimal.ts`).
 */
import {
  currencyDigits,
  fromMinorPreview,
  MAX_CENTS,
  parseDecimal,
  toMinor,
} from "../../domain/money.ts";
import { writesCommaFractions } from "../../domain/typed.ts";
import { pointFault } from "../ui/decimal.ts";

/** The service accepts no larger quantity. */
const MAX_QUANTITY = 1e9;

function numberFault(text: string, example = "1234.50"): string | null {
  if (!text.trim()) return null;
  if (text.includes(",") && (writesCommaFractions() || !parseDecimal(text))) {
    return `Write it with a point and no commas, such as ${example}`;
  }
  return parseDecimal(text) ? null : `Not a number such as ${example}`;
}

export function amountFault(text: string, currency: string): string | null {
  const example = currencyDigits(currency) === 0 ? "1234" : undefined;
  const fault = numberFault(text, example) ?? pointFault(text, currency);
  const minor = fault ? 0n : (toMinor(text, currency) ?? 0n);
  return fault ?? (minor > MAX_CENTS || minor < -MAX_CENTS ? "Too much" : null);
}

/** Also refuses 0 and negative amounts. */
export function paidAmountFault(text: string, currency: string): string | null {
  const isNothing = text.trim() !== "" && (toMinor(text, currency) ?? 1n) <= 0n;
  return amountFault(text, currency) ?? (isNothing ? "More than 0" : null);
}

export function quantityFault(text: string): string | null {
  const fault = numberFault(text, "1.5") ?? pointFault(text);
  return fault ?? (Math.abs(readNumber(text)) > MAX_QUANTITY ? "More than can be billed" : null);
}

export function percentFault(text: string): string | null {
  const percent = withoutPercentSign(text);
  const fault = numberFault(percent, "12.5");
  return fault ?? (readNumber(percent) < 0 || readNumber(percent) > 100 ? "From 0 to 100" : null);
}

export function exchangeRateFault(text: string): string | null {
  const fault = numberFault(text, "0.73");
  return fault ?? (text.trim() && readNumber(text) <= 0 ? "Above 0" : null);
}

/** Turns "12 %" into "12". */
export const withoutPercentSign = (text: string): string => text.trim().replace(/\s*%$/, "");

/** Writes an amount as it will be billed, such as "7250.00". Text that can't be read stays as it was typed. */
export function tidyAmount(text: string, currency: string): string {
  if (!text.trim() || amountFault(text, currency)) return text;
  return fromMinorPreview(Number(toMinor(text, currency)), currency);
}

const readNumber = (text: string): number => {
  const decimal = parseDecimal(text);
  return decimal ? Number(decimal.digits) / 10 ** decimal.scale : 0;
};
