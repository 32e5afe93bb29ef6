import { Check } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { EmailAccount } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { Button, DangerLinkButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { SettingRow } from "../../ui/page.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { SendAsAddresses } from "./send-as.tsx";
import { SignatureEditor } from "./signature.tsx";
import { MailboxSyncIndicator } from "./sync-line.tsx";

interface MailboxCardProps {
  account: EmailAccount;
  onChanged: () => void;
  onReenterPassword: () => void;
}

const PASSWORD_MISSING = "Re-enter your mailbox password so Halvery can sync it.";

export function MailboxCard({ account, onChanged, onReenterPassword }: MailboxCardProps) {
  const { id, email, imap_host, imap_port, smtp_host, smtp_port } = account;
  const [isSyncing, setSyncing] = useState(false);
  const hasProblem = Boolean(account.last_sync_error || account.send_error);

  async function sync() {
    setSyncing(true);
    try {
      const { inserted, errors, needs_password } = await apiClient.email.syncNow(id);
      if (needs_password.length > 0) toast.error(PASSWORD_MISSING);
      else if (errors[0]) toast.error(errors[0].message);
      else toast(`Connection OK · ${countOf(inserted, "new message")}`);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Connection test failed."));
    }
    setSyncing(false);
    onChanged();
  }
  async function disconnect() {
    const sure = await confirmDelete({
      title: `Disconnect ${email}?`,
      body: "Its email history stays in Halvery, but the app won't be able to send or sync from it until you reconnect.",
      confirmLabel: "Disconnect",
    });
    if (!sure) return;
    try {
      await apiClient.email.disconnect(id);
      toast("Account disconnected.");
      onChanged();
    } catch {
      toast.error("Failed to disconnect.");
    }
  }

  return (
    <Card className="mt-3">
      <header className="flex items-start gap-3 px-5 pt-4 pb-2">
        <div className="min-w-0 flex-1">
          <h3 className="truncate text-lead">{email}</h3>
          {account.microsoft ? (
            <p className="text-second">Signed in with Microsoft</p>
          ) : (
            <p className="wrap-anywhere font-mono text-muted text-small">
              <span className="inline-block">
                IMAP {imap_host}:{imap_port} ·{" "}
              </span>{" "}
              <span className="inline-block">
                SMTP {smtp_host}:{smtp_port}
              </span>
            </p>
          )}
        </div>
        {!account.has_server_password && <StatusPill tone="warning">Needs its password</StatusPill>}
        {account.has_server_password && !hasProblem && (
          <StatusPill tone="success">
            <Check size={12} className="mr-1" />
            Connected
          </StatusPill>
        )}
      </header>
      <div className="px-5">
        <SettingRow label="Last sync">
          <MailboxSyncIndicator
            lastSyncAt={account.last_sync_at}
            lastSyncError={account.last_sync_error}
          />
          {account.folders_left_out > 0 && (
            <p className="text-warning">
              {countOf(account.folders_left_out, "folder")} can’t be read: there are too many. Mail
              in them doesn’t arrive here.
            </p>
          )}
        </SettingRow>
        {account.send_error && (
          <SettingRow label="Sending">
            <p className="text-danger">
              <strong>It can’t send at present.</strong> What is to go out waits, and is tried every
              half hour. <span className="text-muted">{account.send_error}</span>
            </p>
          </SettingRow>
        )}
        {!account.has_server_password && (
          <SettingRow
            label="Password"
            hint="Mail for this mailbox is not syncing until it is entered."
          >
            <p>
              {PASSWORD_MISSING}{" "}
              <button
                type="button"
                onClick={onReenterPassword}
                className="font-medium underline underline-offset-2"
              >
                Re-enter password
              </button>
            </p>
          </SettingRow>
        )}
      </div>
      <div className="flex flex-wrap items-center gap-3 border-line border-t px-5 py-3">
        <Button disabled={isSyncing} onClick={sync}>
          {isSyncing ? "Syncing…" : "Test connection (sync now)"}
        </Button>
        {hasProblem && (
          <Button onClick={onReenterPassword}>
            {account.microsoft ? "Sign in again" : "Change password or servers"}
          </Button>
        )}
        <DangerLinkButton onClick={disconnect} className="ml-auto">
          Disconnect
        </DangerLinkButton>
      </div>
      <div className="border-line border-t px-5 py-4">
        <SignatureEditor account={account} onSaved={onChanged} />
      </div>
      <div className="border-line border-t px-5 py-4">
        <SendAsAddresses accountId={id} accountEmail={email} />
      </div>
    </Card>
  );
}
