import { type ReactNode, useState } from "react";
import { toast } from "sonner";
import type { ImportPreview } from "../../../domain/api/phone.ts";
import { apiClient } from "../../api/client.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { ExternalLink } from "../../ui/external-link.tsx";
import { FormField, SecretField } from "../../ui/form.tsx";
import { HelpLink } from "../../ui/help.tsx";
import { AS_TYPED, TextInput } from "../../ui/input.tsx";
import { toastFollowUp } from "../../ui/toast.tsx";
import { TwilioImportPicker } from "./import-picker.tsx";
import { TWILIO_PAGES } from "./twilio-pages.ts";

const ACCOUNT_SID = /^AC[0-9a-z]{32}$/i;
const MIN_TOKEN_LENGTH = 16;

export function TwilioConnectCard({ onConnected }: { onConnected: () => void }) {
  const [sid, setSid] = useState("");
  const [token, setToken] = useState("");
  const [isChecking, setChecking] = useState(false);
  const [preview, setPreview] = useState<ImportPreview | null>(null);
  const login = [sid.trim(), token.trim()] as const;
  const isReady = ACCOUNT_SID.test(login[0]) && login[1].length >= MIN_TOKEN_LENGTH;

  /** Removes the token from the page once the service has it. */
  function finish() {
    setSid("");
    setToken("");
    setPreview(null);
    onConnected();
  }
  async function check() {
    setChecking(true);
    try {
      const found = await apiClient.twilio.previewImport(...login);
      if (found.numbers.length > 0) return setPreview(found);
      const { left } = await apiClient.twilio.connectAccount(...login, []);
      toastFollowUp(left);
      const to = found.account_friendly_name && ` to ${found.account_friendly_name}`;
      toast.success(
        `Connected${to}. No phone numbers on it yet: the next step is to buy one, right here.`,
      );
      finish();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Connect failed."));
    } finally {
      setChecking(false);
    }
  }
  async function importNumbers(sids: string[]) {
    try {
      const connected = await apiClient.twilio.connectAccount(...login, sids);
      const { friendly_name, numbers_imported: count } = connected;
      toastFollowUp(connected.left);
      const name = friendly_name && ` (${friendly_name})`;
      const importedText =
        count > 0 ? `imported ${countOf(count, "number")}` : "no numbers imported";
      toast.success(`Connected${name} — ${importedText}.`);
      finish();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Import failed."));
    }
  }

  return (
    <Card className="mt-6 p-5">
      <h2 className="text-heading">Connect your Twilio account</h2>
      <p className="mt-1 text-second">
        Texts and calls go through a Twilio account that is yours: Twilio bills you at its own rates
        and Halvery adds nothing. Three steps, about ten minutes.
      </p>
      <ol className="mt-5 flex flex-col gap-5">
        <Step number={1} title="Create a Twilio account, or sign in">
          <p className="text-second">
            Signing up is free and needs no card. Twilio's free trial can only text numbers you
            verify with them and stamps every text with "Sent from a Twilio trial account", so
            upgrade (add a card and a small balance) before texting customers.
          </p>
          <ExternalLink href={TWILIO_PAGES.signUp}>twilio.com ↗</ExternalLink>
        </Step>
        <Step number={2} title="Copy the two keys from the Twilio Console">
          <p className="text-second">
            On the Console home page, scroll to the <strong>Account Info</strong> card. Copy the{" "}
            <strong>Account SID</strong> (starts with AC), then click <strong>View</strong> beside{" "}
            <strong>Auth Token</strong> and copy that too.
          </p>
          <ExternalLink href={TWILIO_PAGES.console}>Open the Twilio Console ↗</ExternalLink>
        </Step>
        <Step number={3} title="Paste them here">
          <form
            className="mt-2 flex max-w-110 flex-col gap-3"
            onSubmit={(event) => {
              event.preventDefault();
              check();
            }}
          >
            <FormField label="Account SID" hint='Starts with "AC", 34 characters.'>
              <TextInput
                {...AS_TYPED}
                value={sid}
                disabled={isChecking}
                placeholder={`AC${"x".repeat(32)}`}
                onChange={(event) => setSid(event.target.value)}
              />
            </FormField>
            <SecretField
              label="Auth Token"
              hint="32 characters. Stored encrypted; Halvery never shows it again after this screen."
              value={token}
              disabled={isChecking}
              placeholder={"•".repeat(32)}
              onChange={(event) => setToken(event.target.value)}
            />
            <div className="flex items-start gap-4">
              <PrimaryButton
                loading={isChecking}
                loadingLabel="Checking with Twilio…"
                disabled={!isReady}
              >
                Connect Twilio
              </PrimaryButton>
              <p className="text-muted text-small">
                Halvery checks the keys with Twilio, lists any numbers already on the account for
                you to bring in, and if there are none, the next step is a{" "}
                <strong>Buy a number</strong> button right here.
              </p>
            </div>
          </form>
        </Step>
      </ol>
      <p className="mt-5 text-second">
        Why your own Twilio account, what it costs, and every step:{" "}
        <HelpLink article="phone-and-sms">Phone & SMS help</HelpLink>.
      </p>
      {preview && (
        <TwilioImportPicker
          preview={preview}
          onCancel={() => setPreview(null)}
          onImport={importNumbers}
        />
      )}
    </Card>
  );
}

const Step = (props: { number: number; title: string; children: ReactNode }) => (
  <li className="flex gap-3">
    <span className="flex size-6 shrink-0 items-center justify-center rounded-full bg-fill font-semibold text-small">
      {props.number}
    </span>
    <div className="min-w-0 flex-1">
      <h3 className="pt-0.5 font-semibold">{props.title}</h3>
      {props.children}
    </div>
  </li>
);
