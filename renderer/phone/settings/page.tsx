import { TriangleAlert } from "lucide-react";
import { useState } from "react";
import type { TwilioBalance } from "../../../domain/api/phone.ts";
import { apiClient } from "../../api/client.ts";
import { useSettingsData } from "../../settings/index.ts";
import { Button } from "../../ui/button.tsx";
import { ExternalLink } from "../../ui/external-link.tsx";
import { HelpButton, HelpLink } from "../../ui/help.tsx";
import { Callout, PageHeader, SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { announceNumbersChanged } from "../numbers-changed.ts";
import { AddExistingNumberForm } from "./add-existing.tsx";
import { TwilioBalanceBanner } from "./balance.tsx";
import { BuyNumberDialog } from "./buy-dialog.tsx";
import { TwilioConnectCard } from "./connect-card.tsx";
import { DisconnectButton } from "./disconnect.tsx";
import { MissedCallTextSettings } from "./missed-call-text.tsx";
import { NumbersList } from "./numbers.tsx";
import { SmsWarnings } from "./sms-warnings.tsx";
import { TWILIO_PAGES } from "./twilio-pages.ts";

type Adding = "existing" | "buying";

export function PhoneNumbersSettings() {
  const {
    data: numbers,
    change,
    state,
    reload,
  } = useSettingsData(() => apiClient.twilio.numbers.list());
  const account = useLoad(() => apiClient.twilio.balance(true), []);
  const [adding, setAdding] = useState<Adding | null>(null);
  const balance = account.state === "loaded" ? account.value : null;
  const isLoaded = numbers !== null && account.state !== "loading";
  const isRefused = balance?.reason === "auth_rejected";
  const hasNumbers = (numbers ?? []).length > 0;
  const isConnected = !isRefused && (isAccountConnected(balance) || hasNumbers);

  function reloadAll() {
    reload();
    account.reload();
    announceNumbersChanged();
  }
  return (
    <>
      <PageHeader
        title="Phone numbers"
        actions={<HelpButton article="phone-and-sms" label="Phone numbers" />}
        sub={
          <>
            Connect your Twilio account to import your numbers. Manage purchases, releases, and
            billing directly in your{" "}
            <ExternalLink href={TWILIO_PAGES.console}>Twilio Console</ExternalLink>. You pay Twilio
            directly at their rates; we don't markup or intermediate.
          </>
        }
      />
      {balance?.available && balance.balance && (
        <TwilioBalanceBanner amount={balance.balance} currency={balance.currency} />
      )}
      {isLoaded && isRefused && (
        <div role="alert" className="mt-5">
          <Callout
            icon={TriangleAlert}
            tone="danger"
            {...(balance.is_login_missing ? LOGIN_MISSING : LOGIN_REFUSED)}
            action={<DisconnectButton onDisconnected={reloadAll} />}
          />
        </div>
      )}
      {isLoaded && !isConnected && <TwilioConnectCard onConnected={reloadAll} />}
      {(!isLoaded || isConnected || hasNumbers) && (
        <SettingsSection title="Your phone numbers">
          {state}
          {numbers && <NumbersList numbers={numbers} change={change} />}
          {isLoaded && !hasNumbers && <GetNumberPrompt />}
          {isLoaded && isConnected && adding !== "existing" && (
            <div className="mt-4 flex flex-wrap gap-2">
              <Button variant="accent" onClick={() => setAdding("buying")}>
                Buy a number
              </Button>
              <Button onClick={() => setAdding("existing")}>Add existing</Button>
            </div>
          )}
          {adding === "existing" && (
            <AddExistingNumberForm
              onCancel={() => setAdding(null)}
              onAdded={() => {
                setAdding(null);
                reloadAll();
              }}
            />
          )}
        </SettingsSection>
      )}
      {hasNumbers && (
        <MissedCallTextSettings
          takesCalls={(numbers ?? []).some(({ voice_enabled }) => voice_enabled === 1)}
        />
      )}
      {hasNumbers && <SmsWarnings />}
      {isLoaded && isConnected && (
        <SettingsSection title="Your Twilio account">
          <Callout
            tone="info"
            title="Twilio connected"
            body="Disconnecting clears your saved credentials here. Your numbers stay in your Twilio account."
            action={<DisconnectButton onDisconnected={reloadAll} />}
          />
        </SettingsSection>
      )}
      <p className="mt-8">
        <HelpLink article="phone-and-sms">Phone numbers help →</HelpLink>
      </p>
      {adding === "buying" && (
        <BuyNumberDialog onClose={() => setAdding(null)} onPurchased={reloadAll} />
      )}
    </>
  );
}

const LOGIN_REFUSED = {
  title: "Twilio refused your saved login",
  body: "This usually means the Auth Token was changed in Twilio. Texts and calls can't go out until you reconnect: paste your current Account SID and Auth Token below. Your numbers stay as they are.",
};
const LOGIN_MISSING = {
  title: "Connect your Twilio account again",
  body: "Your numbers came with a backup, which holds no logins. Quit Halvery on the old computer, if it still runs there, then paste your Account SID and Auth Token below.",
};

const isAccountConnected = (balance: TwilioBalance | null) =>
  balance !== null && (balance.available || balance.reason !== "not_connected");

const GetNumberPrompt = () => (
  <div>
    <h3 className="text-lead">Next: get a number</h3>
    <p className="mt-1 text-second">
      Your Twilio account has no phone numbers yet. Buy one here, on your own Twilio account (Twilio
      bills about US$1–2 a month for it), or add a number you already own. Texting US phones? Pick a{" "}
      <strong>toll-free</strong> number in the next step: it needs one verification form instead of
      A2P 10DLC registration.
    </p>
  </div>
);
