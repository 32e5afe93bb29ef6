/** Loads the account's currency, in which deal values are shown. */
import { bridge } from "../api/forward.ts";
import { thisSession } from "../api/this-session.ts";
import { homeCurrencyCode, setHomeCurrency } from "../ui/money.ts";
import { redraw } from "./window.ts";

export async function loadHomeCurrency(): Promise<void> {
  const current = thisSession();
  const before = homeCurrencyCode();
  try {
    const { settings } = await bridge.invoiceSettings.get();
    if (current()) setHomeCurrency(settings.default_currency);
  } catch {
    // Keep the old currency.
  }
  if (homeCurrencyCode() !== before) redraw();
}
