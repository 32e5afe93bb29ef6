import { type FormEvent, useEffect, useState } from "react";
import type { AuthUser } from "../../../bridge/contract/identity.ts";
import type { SignInOptions } from "../../../domain/api/identity.ts";
import { bridge } from "../../api/forward.ts";
import { SESSION_WAITS, type SignInPrefill } from "../../stores/window.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { focusNextField, takeFocus } from "../../ui/focus.ts";
import { usePoll } from "../../ui/use-poll.ts";
import { AuthCard, AuthErrorBox, AuthField, TextLink } from "./auth-card.tsx";
import { GoogleSignInButton } from "./google-button.tsx";
import { ResendLink } from "./resend-link.tsx";
import { ResetPassword } from "./reset-password.tsx";
import { factorOf, SecondFactorField, type SecondFactorKind } from "./second-factor.tsx";

interface SignInScreenProps {
  onSignedIn: (user: AuthUser) => Promise<void>;
  onSwitchToSignUp: (email: string) => void;
  onTryAgain: () => Promise<void>;
  prefill?: SignInPrefill | null;
}

/** These refusals offer to send the email for confirmation again. */
const UNCONFIRMED_CODES = ["EMAIL_NOT_VERIFIED", "GOOGLE_UNCONFIRMED"];
const RETRY_MS = 5_000;

export function SignInScreen(props: SignInScreenProps) {
  const { onSignedIn, onSwitchToSignUp, onTryAgain, prefill } = props;
  const [view, setView] = useState<"signin" | "forgot">("signin");
  const [email, setEmail] = useState(prefill?.email ?? "");
  const [lastEmail, setLastEmail] = useState("");
  const [password, setPassword] = useState("");
  const [factor, setFactor] = useState<SecondFactorKind | null>(null);
  const [code, setCode] = useState("");
  const [busy, setBusy] = useState(false);
  const waiting = prefill?.code === SESSION_WAITS ? prefill : null;
  const [failure, setFailure] = useState<{ code: string; message: string } | null>(
    prefill?.message && !waiting ? prefill : null,
  );
  const notice = failure ?? waiting;

  // Fill in the last address. A user who mistyped it at sign-up could never guess it.
  useEffect(() => {
    const fill = ({ email: last }: SignInOptions) => {
      if (!last) return;
      const field = document.activeElement;
      const isEmpty = field instanceof HTMLInputElement && field.value === "";
      if (isEmpty && field.type === "email") focusNextField(field);
      setEmail((typed) => typed || last);
      setLastEmail(last);
    };
    if (!email) bridge.auth.waysIn().then(fill, () => {});
  }, []);

  async function submit(event: FormEvent) {
    event.preventDefault();
    setFailure(null);
    setBusy(true);
    try {
      const reply = await bridge.auth.signIn(email.trim(), password, factorOf(factor, code));
      if (reply.ok) await onSignedIn(reply.user);
      else if (reply.code === "MFA_REQUIRED") setFactor((chosen) => chosen ?? "mfa_code");
      else {
        const message = cleanErrorMessage(reply, "Invalid email or password.");
        setFailure({ code: reply.code, message });
      }
    } catch (error) {
      setFailure({ code: "", message: cleanErrorMessage(error, "Something went wrong.") });
    }
    setBusy(false);
  }

  function refuseGoogle(refusal: SignInPrefill) {
    if (refusal.email) setEmail(refusal.email);
    setFailure(refusal);
  }

  function helpWith(refusal: { code: string }) {
    if (UNCONFIRMED_CODES.includes(refusal.code))
      return <ResendLink email={email} refusal={refusal} />;
    const hasTyped = password !== "" || !["", lastEmail].includes(email);
    return refusal === waiting && <TryAgain onTry={onTryAgain} isAutomatic={!hasTyped} />;
  }

  if (view === "forgot") return <ResetPassword email={email} onBack={() => setView("signin")} />;
  const [label, busyLabel] = factor
    ? ["Verify and sign in →", "Verifying…"]
    : ["Sign in →", "Signing in…"];
  return (
    <AuthCard
      title="Sign in"
      sub="Welcome back."
      footer={
        <>
          <TextLink onClick={() => setView("forgot")}>Forgot password?</TextLink>
          <span>
            New to Halvery?{" "}
            <TextLink onClick={() => onSwitchToSignUp(email)}>Create an account</TextLink>
          </span>
        </>
      }
    >
      {!factor && <GoogleSignInButton onSignedIn={onSignedIn} onRefused={refuseGoogle} />}
      <form onSubmit={submit} className="flex flex-col gap-3">
        <AuthField
          ref={email ? null : takeFocus}
          label="Email"
          type="email"
          autoComplete="username"
          required
          disabled={factor !== null}
          value={email}
          onChange={(event) => setEmail(event.target.value)}
        />
        <AuthField
          ref={takeFocus}
          label="Password"
          type="password"
          autoComplete="current-password"
          placeholder="Your password"
          required
          disabled={factor !== null}
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
        {factor && (
          <SecondFactorField kind={factor} onKind={setFactor} code={code} onCode={setCode} />
        )}
        {notice && <AuthErrorBox help={helpWith(notice)}>{notice.message}</AuthErrorBox>}
        <PrimaryButton
          size="lg"
          loading={busy}
          loadingLabel={busyLabel}
          disabled={factor !== null && code.trim() === ""}
          className="mt-2"
        >
          {label}
        </PrimaryButton>
      </form>
    </AuthCard>
  );
}

/** If Halvery starts with the computer, the network may be ready a little later, so this also tries by itself. */
function TryAgain({ onTry, isAutomatic }: { onTry: () => Promise<void>; isAutomatic: boolean }) {
  const [trying, setTrying] = useState(false);
  const tryAgain = async () => {
    setTrying(true);
    await onTry();
    setTrying(false);
  };
  usePoll(() => isAutomatic && !trying && tryAgain(), RETRY_MS);
  return (
    <TextLink onClick={tryAgain} disabled={trying}>
      {trying ? "Trying…" : "Try again"}
    </TextLink>
  );
}
