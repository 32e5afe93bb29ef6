import { useState } from "react";
import { toast } from "sonner";
import type { AuthUser } from "../../../bridge/contract/identity.ts";
import { bridge } from "../../api/forward.ts";
import { SIGN_OUT_EVENT } from "../../api/watch.ts";
import { useAppStore } from "../../stores/app.ts";
import { maySignOut } from "../../stores/drafts.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { PageHeader } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { LoginEmailChange } from "./login-email.tsx";
import { PasswordChange } from "./password.tsx";
import { SignedInSessions } from "./sessions.tsx";
import { TwoFactorSection } from "./two-factor.tsx";
import { unwrapReply } from "./use-request.ts";

export function AccountSettings() {
  const load = useLoad(readUser, []);
  return (
    <>
      <PageHeader title="Account" sub="Your Halvery CRM account." />
      {load.state === "loading" && <p className="mt-5 text-muted">Loading…</p>}
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload} className="mt-5 text-danger">
          No active session. {load.error}
        </FailureLine>
      )}
      {load.state === "loaded" && (
        <AccountPanel
          user={load.value}
          onChanged={(fields) => load.change((user) => ({ ...user, ...fields }))}
          onSignedOut={() => window.dispatchEvent(new Event(SIGN_OUT_EVENT))}
        />
      )}
    </>
  );
}

/** If there is no session, sends another request to find out why. Its error says so, or signs the user out. */
async function readUser(): Promise<AuthUser> {
  const session = await bridge.auth.getActiveSession();
  if (session) return session.user;
  await unwrapReply(bridge.auth.sessionsList());
  throw new Error("Your account can't be read right now.");
}

interface AccountPanelProps {
  user: AuthUser;
  onChanged: (fields: Partial<AuthUser>) => void;
  onSignedOut: () => void;
}

function AccountPanel({ user, onChanged, onSignedOut }: AccountPanelProps) {
  const { id, email, display_name, mfa_enabled } = user;
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [endedSessions, setEndedSessions] = useState(0);
  const mfaOn = mfa_enabled === 1;

  async function signOut() {
    if (!(await maySignOut())) return;
    setBusy(true);
    setError(null);
    try {
      await bridge.auth.signOut();
      onSignedOut();
    } catch (failure) {
      setError(cleanErrorMessage(failure, "Sign out failed."));
      setBusy(false);
    }
  }

  return (
    <>
      <Card className="mt-5 divide-y divide-line">
        <AccountInfoRow label="Email" value={email} />
        {display_name && <AccountInfoRow label="Name" value={display_name} />}
      </Card>
      {error && (
        <p role="alert" className="mt-3 text-danger">
          {error}
        </p>
      )}
      <SecondaryButton disabled={busy} onClick={signOut} className="mt-3">
        {busy ? "Working…" : "Sign out"}
      </SecondaryButton>
      <Card className="mt-8 divide-y divide-line overflow-hidden">
        <LoginEmailChange
          email={email}
          mfaOn={mfaOn}
          onChanged={(address) => {
            onChanged({ email: address });
            useAppStore.setState({ userEmail: address });
            toast.success(`You now sign in with ${address}.`);
          }}
        />
        <PasswordChange userId={id} onChanged={() => setEndedSessions((count) => count + 1)} />
        <TwoFactorSection
          userId={id}
          userEmail={email}
          enabled={mfaOn}
          onEnabled={(enabled) => onChanged({ mfa_enabled: enabled ? 1 : 0 })}
        />
      </Card>
      <SignedInSessions onSignOutHere={signOut} changes={endedSessions} />
      <footer className="mt-8 text-muted text-small">Halvery CRM · {id.slice(0, 8)}</footer>
    </>
  );
}

const AccountInfoRow = ({ label, value }: { label: string; value: string }) => (
  <div className="flex min-h-12 items-center justify-between gap-4 px-4 py-2">
    <span className="text-muted">{label}</span>
    <span className="wrap-anywhere text-right font-semibold">{value}</span>
  </div>
);
