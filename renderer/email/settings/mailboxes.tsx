import { Plus } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import type { EmailAccount } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { useAppStore } from "../../stores/app.ts";
import { useConfirmConnections } from "../../stores/confirm-connections.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { usePoll } from "../../ui/use-poll.ts";
import { MailboxConnectForm } from "./connect-form.tsx";
import { MailboxCard } from "./mailbox-card.tsx";

/** The open form. `for` is the mailbox whose password is entered again, or missing for a new mailbox. */
type Form = { for?: EmailAccount };

interface MailboxesProps {
  mailboxes: readonly EmailAccount[] | null;
  /** Shown while the mailboxes load, or if they can't be loaded. */
  state: ReactNode;
  reload: () => void;
}

export function Mailboxes({ mailboxes, state, reload }: MailboxesProps) {
  const microsoft = useLoad(() => apiClient.email.microsoftStatus(), []);
  const [form, setForm] = useState<Form | null>(null);
  const hasMicrosoft = microsoft.state === "loaded" && microsoft.value.configured;
  const count = mailboxes?.length ?? 0;

  function changed() {
    reload();
    useAppStore.getState().refreshBadges();
  }
  useConfirmConnections(changed);
  const isFirstSync = mailboxes?.some(
    (mailbox) => mailbox.has_server_password && !mailbox.last_sync_at && !mailbox.last_sync_error,
  );
  usePoll(() => isFirstSync && changed(), 2_000);

  return (
    <SettingsSection className="mt-6">
      <header className="flex flex-wrap items-center gap-2">
        <h2 className="mr-auto text-lead">
          {count > 1 ? "Your mailboxes" : "Your mailbox"}{" "}
          <span className="font-normal text-muted">— for 1:1 replies and individual sends</span>
        </h2>
        <span className="flex flex-wrap gap-2">
          {count > 0 && !form && (
            <Button icon={Plus} onClick={() => setForm({})}>
              Add another mailbox
            </Button>
          )}
          {hasMicrosoft && <Button onClick={signIn}>Sign in with Microsoft</Button>}
        </span>
      </header>
      {hasMicrosoft && (
        <p className="mt-1 text-second">
          Hotmail, Live, Outlook.com and Microsoft 365 mailboxes connect with "Sign in with
          Microsoft" and need no app password.
        </p>
      )}
      {state}
      {mailboxes?.map((account) => (
        <MailboxCard
          key={account.id}
          account={account}
          onChanged={changed}
          // Microsoft accepts passwords only on its own page.
          onReenterPassword={() => (account.microsoft ? signIn() : setForm({ for: account }))}
        />
      ))}
      {mailboxes && (count === 0 || form) && (
        <ConnectCard
          key={form?.for?.id}
          account={form?.for}
          isFirst={count === 0}
          onCancel={() => setForm(null)}
          onConnected={() => {
            setForm(null);
            changed();
          }}
        />
      )}
    </SettingsSection>
  );
}

async function signIn(): Promise<void> {
  try {
    await apiClient.email.microsoftConnect();
    toast("Finish signing in with Microsoft in your browser, then come back here.");
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Could not open Sign in with Microsoft."));
  }
}

interface ConnectCardProps {
  account?: EmailAccount;
  isFirst: boolean;
  onCancel: () => void;
  onConnected: () => void;
}

function ConnectCard({ account, isFirst, onCancel, onConnected }: ConnectCardProps) {
  const form = <MailboxConnectForm prefill={account} onConnected={onConnected} />;
  const frame = useRef<HTMLDivElement>(null);
  // The form opens below the mailboxes, often outside the visible part.
  useEffect(() => {
    if (!isFirst) frame.current?.scrollIntoView({ block: "start" });
  }, [isFirst]);
  if (isFirst) return <div className="mt-2">{form}</div>;
  return (
    <div ref={frame} className="scroll-mt-3 pt-3">
      <Card
        title={account ? `Re-enter the password for ${account.email}` : "Add another mailbox"}
        action={
          <Button size="sm" onClick={onCancel}>
            Cancel
          </Button>
        }
      >
        <div className="px-4 pb-4">{form}</div>
      </Card>
    </div>
  );
}
