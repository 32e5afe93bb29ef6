/** The account's own currency, in which the values of deals are told. */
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
    // Amounts stay in the currency they have.
  }
  if (homeCurrencyCode() !== before) redraw();
}
