/** Shows the balance of the user's Twilio account. */
import { buttonClass } from "../../ui/button.tsx";
import { ExternalLink } from "../../ui/external-link.tsx";

/** In the Twilio account's currency. */
const LOW_BALANCE = 5;

/** Text that is no number is shown as it is. */
export function creditOf(stored: string): { amount: string; isLow: boolean } {
  const amount = Number(stored);
  return {
    amount: Number.isFinite(amount) ? amount.toFixed(2) : stored,
    isLow: amount < LOW_BALANCE,
  };
}

export const TopUpLink = ({ isLow }: { isLow: boolean }) => (
  <ExternalLink
    href="https://console.twilio.com/us1/billing/manage-billing/billing-overview"
    className={buttonClass(isLow ? "accent" : "default", "sm")}
  >
    Top up
  </ExternalLink>
);
