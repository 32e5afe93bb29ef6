/** Reads the published daily exchange rates. `EXCHANGE_RATES_URL` sets another address. */
import { z } from "zod";
import { refuse } from "../refusal.ts";

const TIMEOUT_MS = 5_000;
const list = z.array(z.object({ quote: z.string(), rate: z.number().positive() }));

/** Returns how much one unit of `base` is worth in each of the other currencies. Unknown currencies are missing. */
export async function latestRates(
  env: Record<string, string | undefined>,
  base: string,
  currencies: string[],
): Promise<Record<string, string>> {
  const address = env.EXCHANGE_RATES_URL ?? "https://api.frankfurter.dev";
  const query = new URLSearchParams({ base, quotes: currencies.join(",") });
  try {
    const response = await fetch(`${address}/v2/rates?${query}`, {
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    if (!response.ok) throw new Error(`Status ${response.status}: ${await response.text()}`);
    const rates = list.parse(await response.json());
    return Object.fromEntries(rates.map(({ quote, rate }) => [quote, toDecimal(rate)]));
  } catch (error) {
    console.error("[exchange rates]", (error as Error).message);
    throw refuse(
      "RATES_UNAVAILABLE",
      "Today's exchange rates can't be looked up at the moment. Try again later, or type them.",
    );
  }
}

/** Formats a number without an exponent, even if it is very small. */
const toDecimal = (rate: number): string =>
  rate.toLocaleString("en", { useGrouping: false, maximumSignificantDigits: 12 });
