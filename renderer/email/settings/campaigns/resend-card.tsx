import { useState } from "react";
import { toast } from "sonner";
import type { ResendStatus, SendingDomains } from "../../../../domain/api/campaigns/sending.ts";
import { isEmailAddress } from "../../../../domain/email-text.ts";
import { apiClient } from "../../../api/client.ts";
import { confirmDelete } from "../../../records/confirm-delete.ts";
import { DangerLinkButton } from "../../../ui/button.tsx";
import { Card } from "../../../ui/card.tsx";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { ExternalLink } from "../../../ui/external-link.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { SettingRow } from "../../../ui/page.tsx";
import { StatusPill } from "../../../ui/pill.tsx";
import type { Load } from "../../../ui/use-load.ts";
import { DomainsRow } from "./domains-row.tsx";
import { SenderRow } from "./sender-row.tsx";
import { WorkButton } from "./work-button.tsx";

const CONSOLE = "https://resend.com/domains";

interface ResendCardProps {
  status: ResendStatus;
  domains: Load<SendingDomains>;
  onChanged: () => void;
}

export function ResendCard({ status, domains, onChanged }: ResendCardProps) {
  const { domain, domain_verified, tracking_enabled, last_error } = status;

  async function recheck() {
    const { verified, status: state } = await apiClient.resend.refreshDomain();
    if (verified) toast.success("Domain is verified ✓");
    else toast.info(`Domain still ${state}. DNS may take a few minutes to propagate.`);
    onChanged();
  }
  async function enableTracking() {
    await apiClient.resend.enableTracking();
    toast.success("Delivery tracking enabled.");
    onChanged();
  }
  async function disconnect() {
    const isSure = await confirmDelete({
      title: "Disconnect Resend?",
      body: "Stops marketing campaign sends. Your contacts and sent history stay. You can reconnect any time.",
      confirmLabel: "Disconnect",
    });
    if (!isSure) return;
    try {
      await apiClient.resend.disconnect();
      toast.success("Resend disconnected.");
      onChanged();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Disconnect failed."));
    }
  }

  return (
    <Card>
      <header className="flex flex-wrap items-center gap-3 px-5 pt-4 pb-2">
        <h3 className="min-w-0 flex-1 text-lead">
          {domain_verified
            ? "Connected — ready to send campaigns"
            : "Connected — domain verification pending"}
        </h3>
        {domain && (
          <StatusPill tone={domain_verified ? "success" : "warning"}>
            {domain} {domain_verified ? "verified" : "pending"}
          </StatusPill>
        )}
      </header>
      <div className="px-5">
        <SenderRow status={status} domains={domains} onChanged={onChanged} />
        {tracking_enabled !== undefined && (
          <SettingRow label="Delivery tracking">
            {tracking_enabled ? (
              <p className="text-second">
                <span className="font-medium text-success">active</span> · opens, clicks, bounces
                and deliveries report back from Resend
              </p>
            ) : (
              <>
                <p className="text-warning">
                  <b>not set up</b> — campaign opens, clicks, bounces and deliveries will all read
                  zero.
                </p>
                <WorkButton
                  busy="Enabling…"
                  failed="Could not enable delivery tracking."
                  work={enableTracking}
                >
                  Enable
                </WorkButton>
                <p className="w-full text-muted text-small">
                  Needs a Resend API key with <b>Full access</b> — a Sending-access key can send
                  mail but cannot create the webhook Resend reports through.
                </p>
              </>
            )}
          </SettingRow>
        )}
        <DomainsRow domains={domains} defaultDomain={domain} />
        <TestRow />
        {last_error && (
          <p role="alert" className="border-line border-t py-3 text-danger">
            Last error: {last_error}
          </p>
        )}
      </div>
      <footer className="flex flex-wrap items-center gap-4 border-line border-t px-5 py-3">
        {!domain_verified && (
          <WorkButton busy="Checking…" failed="Refresh failed." work={recheck}>
            Re-check verification
          </WorkButton>
        )}
        <ExternalLink href={CONSOLE}>Open Resend Console</ExternalLink>
        <span className="flex-1" />
        <DangerLinkButton onClick={disconnect}>Disconnect</DangerLinkButton>
      </footer>
    </Card>
  );
}

function TestRow() {
  const [to, setTo] = useState("");
  async function send() {
    const address = to.trim();
    if (!isEmailAddress(address)) throw new Error("Enter a valid email address to test-send.");
    await apiClient.resend.testSend(address);
    toast.success(`Test email sent to ${address}.`);
    // Keep an address that the user has typed meanwhile.
    setTo((now) => (now === to ? "" : now));
  }
  return (
    <SettingRow label="Send test email">
      <TextInput
        type="email"
        aria-label="Address for the test email"
        placeholder="you@yourbusiness.example"
        value={to}
        onChange={({ target }) => setTo(target.value)}
        className="max-w-72 flex-1"
      />
      <WorkButton busy="Sending…" failed="Test send failed." disabled={!to.trim()} work={send}>
        Send test
      </WorkButton>
    </SettingRow>
  );
}
