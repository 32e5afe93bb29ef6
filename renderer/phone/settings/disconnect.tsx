import { useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { DangerLinkButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { toastFollowUp } from "../../ui/toast.tsx";

export function DisconnectButton({ onDisconnected }: { onDisconnected: () => void }) {
  const [isBusy, setBusy] = useState(false);
  async function disconnect() {
    const sure = await confirmDelete({
      title: "Disconnect your Twilio account?",
      body: "Wipes the stored credentials and removes every imported number from Halvery. Your numbers stay on your Twilio account and nothing is released; any that pointed somewhere else before you connected them (another app or phone system) go back there. You can reconnect with different credentials straight away.",
      confirmLabel: "Disconnect",
    });
    if (!sure) return;
    setBusy(true);
    try {
      const { left } = await apiClient.twilio.disconnectAccount();
      toast.success("Disconnected. Paste your credentials to reconnect.");
      toastFollowUp(left);
      onDisconnected();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Disconnect failed."));
    } finally {
      setBusy(false);
    }
  }
  return (
    <DangerLinkButton
      disabled={isBusy}
      onClick={disconnect}
      title="Wipe stored Twilio credentials and remove all imported numbers from Halvery"
    >
      {isBusy ? "Disconnecting…" : "Disconnect"}
    </DangerLinkButton>
  );
}
