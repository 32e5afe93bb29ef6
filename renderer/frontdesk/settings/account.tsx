/** Connects the user's ElevenLabs account, which runs the receptionist. */
import { useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { DangerLinkButton, PrimaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { ExternalLink } from "../../ui/external-link.tsx";
import { SecretField } from "../../ui/form.tsx";
import { Callout, SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { reloadFrontdeskCards, useFrontdeskReload } from "./reload-cards.ts";

const KEYS_PAGE = "https://elevenlabs.io/app/settings/api-keys";

export function AgentAccountCard() {
  const load = useLoad(() => apiClient.frontdesk.account(), []);
  useFrontdeskReload(load.reload);
  const [key, setKey] = useState("");
  const [problem, setProblem] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  if (load.state !== "loaded") return null;
  const { connected, problem: accountProblem } = load.value;

  async function connect() {
    setBusy(true);
    setProblem(null);
    try {
      const account = await apiClient.frontdesk.connectAccount(key.trim());
      load.state === "loaded" && load.change(() => account);
      setKey("");
      toast.success("ElevenLabs connected.");
      reloadFrontdeskCards();
    } catch (failure) {
      setProblem(cleanErrorMessage(failure, "The key could not be checked."));
    }
    setBusy(false);
  }
  async function disconnect() {
    const sure = await confirmDelete({
      force: true,
      title: "Disconnect ElevenLabs?",
      body: "Ilvy stops answering, and nothing is written down or read aloud any more. Your calls so far stay.",
      confirmLabel: "Disconnect",
    });
    if (!sure) return;
    try {
      const account = await apiClient.frontdesk.disconnectAccount();
      load.state === "loaded" && load.change(() => account);
      reloadFrontdeskCards();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not disconnect."));
    }
  }
  return (
    <SettingsSection title="Your ElevenLabs account">
      {connected && (
        <Callout
          tone={accountProblem ? "danger" : "info"}
          title={accountProblem ? "ElevenLabs needs you" : "ElevenLabs connected"}
          body={
            accountProblem ??
            "Ilvy speaks with this account, and ElevenLabs charges it for her calls."
          }
          action={<DangerLinkButton onClick={disconnect}>Disconnect</DangerLinkButton>}
        />
      )}
      {(!connected || accountProblem) && (
        <Card className="mt-2 p-4">
          <p className="text-second">
            {connected
              ? "To use another key, make one"
              : "Ilvy’s voice comes from ElevenLabs, which also writes down your calls and voicemails. Make a key"}{" "}
            on their <ExternalLink href={KEYS_PAGE}>API keys page</ExternalLink> and paste it here.
          </p>
          <form
            onSubmit={(event) => {
              event.preventDefault();
              void connect();
            }}
            className="mt-3 flex flex-col items-start gap-3"
          >
            <div className="w-full max-w-110">
              <SecretField
                label="API key"
                placeholder="sk_…"
                error={problem}
                value={key}
                onChange={({ target }) => setKey(target.value)}
              />
            </div>
            <PrimaryButton disabled={!key.trim()} loading={isBusy} loadingLabel="Connecting…">
              Connect ElevenLabs
            </PrimaryButton>
          </form>
        </Card>
      )}
    </SettingsSection>
  );
}
