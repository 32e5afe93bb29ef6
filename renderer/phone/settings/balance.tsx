import { Wallet } from "lucide-react";
import { creditOf, TopUpLink } from "../../records/messages/twilio-credit.tsx";
import { classes } from "../../ui/classes.ts";

export function TwilioBalanceBanner(props: { amount: string; currency: string | undefined }) {
  const { amount, isLow } = creditOf(props.amount);
  return (
    <div
      className={classes(
        "mt-5 flex items-center gap-3 rounded-lg border px-4 py-2.5",
        isLow ? "border-warning/40 text-warning" : "border-line",
      )}
    >
      <Wallet size={16} className={classes(!isLow && "text-second")} />
      <span className="flex-1">Twilio balance</span>
      <span className="font-semibold">
        {amount} {props.currency}
      </span>
      <TopUpLink isLow={isLow} />
    </div>
  );
}
