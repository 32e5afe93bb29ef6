import { Wallet } from "lucide-react";
import { Link } from "react-router";
import type { TwilioBalance } from "../../../domain/api/phone.ts";
import { apiClient } from "../../api/client.ts";
import { creditOf, TopUpLink } from "../../records/messages/twilio-credit.tsx";
import { buttonClass } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { useLoad } from "../../ui/use-load.ts";
import { WidgetCard, WidgetMessage } from "../widget-card.tsx";
import type { CardProps } from "./home.ts";

const SETTINGS = "/settings/twilio";

const REASONS: Record<string, string | undefined> = {
  not_connected: "No Twilio account connected yet.",
  auth_rejected: "Twilio rejected the saved credentials — they may have been rotated.",
};

export function TwilioBalanceWidget({ home }: CardProps) {
  const balance = useLoad(() => apiClient.twilio.balance(), [home.reloadCount], { keep: true });
  return (
    <WidgetCard
      title="Twilio balance"
      icon={Wallet}
      tile="green"
      seeAll={{ to: SETTINGS, label: "Phone numbers" }}
      loading={balance.state === "loading"}
    >
      {balance.state === "failed" && <WidgetMessage>Couldn’t reach Twilio.</WidgetMessage>}
      {balance.state === "loaded" && <Balance {...balance.value} />}
    </WidgetCard>
  );
}

function Balance({ available, balance, currency, reason, is_login_missing }: TwilioBalance) {
  if (!available || !balance) {
    return (
      <div className="flex flex-col items-start gap-2">
        <p className="text-muted">
          {REASONS[is_login_missing ? "not_connected" : (reason ?? "")] ??
            "Twilio did not return a balance just now."}
        </p>
        <Link to={SETTINGS} className={buttonClass("default", "sm")}>
          Open settings
        </Link>
      </div>
    );
  }
  const { amount, isLow } = creditOf(balance);
  return (
    <div className="flex items-center gap-4 py-1">
      <div className={classes("min-w-0 flex-1", isLow && "text-warning")}>
        <span className="text-title">{amount}</span>{" "}
        <span className="text-second text-small">{currency}</span>
        {isLow && <p className="text-small">Running low.</p>}
      </div>
      <TopUpLink isLow={isLow} />
    </div>
  );
}
