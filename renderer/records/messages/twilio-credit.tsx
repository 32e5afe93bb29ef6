/** What is left on the user's Twilio account, wherever it is told. */
import { buttonClass } from "../../ui/button.tsx";
import { ExternalLink } from "../../ui/external-link.tsx";

/** In the currency of the account. */
const LOW = 5;

/** `stored` as Twilio tells it. What is no number shows as it came. */
export function creditOf(stored: string): { amount: string; isLow: boolean } {
  const amount = Number(stored);
  return { amount: Number.isFinite(amount) ? amount.toFixed(2) : stored, isLow: amount < LOW };
}

export const TopUpLink = ({ isLow }: { isLow: boolean }) => (
  <ExternalLink
    href="https://console.twilio.com/us1/billing/manage-billing/billing-overview"
    className={buttonClass(isLow ? "accent" : "default", "sm")}
  >
    Top up
  </ExternalLink>
);
