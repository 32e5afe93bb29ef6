/** What is left on the user's Twilio account. */
import { Wallet } from "lucide-react";
import { buttonClass } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { ExternalLink } from "../../ui/external-link.tsx";
import { TWILIO_PAGES } from "./twilio-pages.ts";

/** In the currency of the account. */
const LOW = 5;

export function TwilioBalanceBanner(props: { amount: string; currency: string | undefined }) {
  const amount = Number(props.amount);
  const isLow = amount < LOW;
  return (
    <div
      className={classes(
        "mb-6 flex items-center gap-3 rounded-lg border px-4 py-2.5",
        isLow ? "border-warning/40 text-warning" : "border-line",
      )}
    >
      <Wallet size={16} className={classes(!isLow && "text-second")} />
      <span className="flex-1">Twilio balance</span>
      <span className="font-semibold">
        {Number.isFinite(amount) ? amount.toFixed(2) : props.amount} {props.currency}
      </span>
      <ExternalLink
        href={TWILIO_PAGES.billing}
        className={buttonClass(isLow ? "accent" : "default", "sm")}
      >
        Top up
      </ExternalLink>
    </div>
  );
}
