import { CreditCard } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { Reach } from "../../../domain/api/calendar.ts";
import { apiClient } from "../../api/client.ts";
import { useConfirmConnections } from "../../stores/confirm-connections.ts";
import { DangerLinkButton, PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { ExternalLink } from "../../ui/external-link.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";

const COUNTRIES = "https://stripe.com/global";

export function StripeCard({ reach }: { reach: Reach }) {
  const load = useLoad(() => apiClient.stripeConnect.status(), []);
  const [isOpening, setOpening] = useState(false);
  const { reload } = load;
  useConfirmConnections(reload);
  const status = load.state === "loaded" ? load.value : null;

  async function connect() {
    setOpening(true);
    try {
      const { url } = await apiClient.stripeConnect.start();
      window.open(url, "_blank", "noopener,noreferrer");
      toast("Finish connecting in your browser, then come back here.");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not start the Stripe connection"));
    }
    setOpening(false);
  }
  async function disconnect() {
    const isSure = await confirm({
      title: "Disconnect Stripe?",
      body: "Shared invoices stop offering card payment immediately. Nothing in your Stripe account is touched — payments you already received stay exactly where they are.",
      confirmLabel: "Disconnect",
    });
    if (!isSure) return;
    try {
      await apiClient.stripeConnect.disconnect();
      toast.success("Stripe disconnected.");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not disconnect"));
    }
    reload();
  }

  if (load.state === "loading") {
    return <Card className="mt-8" icon={CreditCard} tile="purple" title="Checking Stripe…" />;
  }
  if (status?.connected) {
    const name = status.business_name || status.email;
    const isReady = status.charges_enabled && reach === "everybody";
    return (
      <Card
        className="mt-8"
        icon={CreditCard}
        tile="purple"
        title={`Stripe connected${name ? ` — ${name}` : ""}`}
        action={
          <StatusPill tone={isReady && status.livemode ? "success" : "warning"}>
            {!isReady ? "Not ready yet" : status.livemode ? "Connected" : "Test mode"}
          </StatusPill>
        }
      >
        <div className="flex flex-col items-start gap-3 px-4 pb-4 text-second">
          {status.charges_enabled ? (
            <p>
              Shared invoice links now offer card payment, straight into your Stripe account.
              Payments made this way are recorded on the invoice automatically.
              {!status.livemode && (
                <span className="text-warning">
                  {" "}
                  This is a TEST-mode connection — real cards will not work.
                </span>
              )}
            </p>
          ) : (
            <p>
              Stripe accepted the connection but charges are not enabled yet — usually identity
              checks still pending on their side. Finish onboarding in your Stripe dashboard and the
              pay button appears by itself.
            </p>
          )}
          <DangerLinkButton onClick={disconnect}>Disconnect</DangerLinkButton>
        </div>
      </Card>
    );
  }
  return (
    <Card
      className="mt-8"
      icon={CreditCard}
      tile="purple"
      title="Take card payments on shared invoices"
    >
      <div className="flex flex-col gap-3 px-4 pb-4 text-second">
        <p>
          Connect your own Stripe account and every invoice link you share gets a pay-by-card
          button. Payments go straight to your Stripe — Halvery never holds the money and takes no
          cut.
        </p>
        <p className="text-muted text-small">
          Stripe is only open to businesses in{" "}
          <ExternalLink href={COUNTRIES}>certain countries</ExternalLink>. If yours isn't one, leave
          this off — your payment details under “How to pay” are shown on every invoice.
        </p>
        {load.state === "failed" && (
          <p role="alert" className="text-danger">
            {load.error}
          </p>
        )}
        <div className="flex gap-2">
          <PrimaryButton
            type="button"
            loading={isOpening}
            loadingLabel="Opening Stripe…"
            onClick={connect}
          >
            Connect Stripe
          </PrimaryButton>
          <SecondaryButton onClick={reload}>Check again</SecondaryButton>
        </div>
      </div>
    </Card>
  );
}
