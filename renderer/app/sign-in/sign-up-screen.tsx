import { type FormEvent, useEffect, useRef, useState } from "react";
import type { AuthUser } from "../../../bridge/contract/identity.ts";
import { bridge } from "../../api/forward.ts";
import type { SignInPrefill } from "../../stores/window.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { takeFocus } from "../../ui/focus.ts";
import { FormNotice } from "../../ui/form.tsx";
import { AuthCard, AuthField, TextLink } from "./auth-card.tsx";
import { GoogleSignInButton } from "./google-button.tsx";

interface SignUpScreenProps {
  email?: string | null;
  onSignedIn: (user: AuthUser) => Promise<void>;
  onSwitchToSignIn: (email: string) => void;
  onGoogleRefused: (refusal: SignInPrefill) => void;
}

interface Unconfirmed {
  email: string;
  message: string | null;
  sender?: string | null;
}

export function SignUpScreen(props: SignUpScreenProps) {
  const { onSignedIn, onSwitchToSignIn, onGoogleRefused } = props;
  const [name, setName] = useState("");
  const [email, setEmail] = useState(props.email ?? "");
  const [password, setPassword] = useState("");
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState("");
  const [addressError, setAddressError] = useState("");
  const addressField = useRef<HTMLInputElement>(null);
  const [unconfirmed, setUnconfirmed] = useState<Unconfirmed | null>(null);

  async function submit(event: FormEvent) {
    event.preventDefault();
    const address = email.trim();
    if (!address || password.length < 8) {
      setFailure("Email and a password of at least 8 characters are required.");
      return;
    }
    setFailure("");
    setAddressError("");
    setBusy(true);
    try {
      const reply = await bridge.auth.signUp(address, password, name.trim() || undefined);
      if (!reply.ok && reply.code === "INVALID_EMAIL") {
        setAddressError(reply.message);
        addressField.current?.focus();
      } else if (!reply.ok) setFailure(reasonOf(reply));
      else if (reply.signedIn) await onSignedIn(reply.user);
      else setUnconfirmed({ ...reply, email: address });
    } catch (error) {
      setFailure(cleanErrorMessage(error, "Something went wrong."));
    }
    setBusy(false);
  }

  const footer = (
    <span>
      Already have an account? <TextLink onClick={() => onSwitchToSignIn(email)}>Sign in</TextLink>
    </span>
  );
  if (unconfirmed) {
    return (
      <AuthCard title="Check your email" sub="One more step before you sign in." footer={footer}>
        <CheckEmail {...unconfirmed} onSignIn={() => onSwitchToSignIn(email)} />
      </AuthCard>
    );
  }
  return (
    <AuthCard
      title="Create your account"
      sub="Your customers, deals and messages in one place."
      footer={footer}
    >
      <GoogleSignInButton
        label="Sign up with Google"
        onSignedIn={onSignedIn}
        onRefused={onGoogleRefused}
      />
      {/* Has `noValidate`, so that our own messages are shown instead of the browser's. */}
      <form noValidate onSubmit={submit} className="flex flex-col gap-3">
        <AuthField
          ref={takeFocus}
          label="Name"
          hint="optional"
          autoComplete="name"
          placeholder="Your name"
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
        <AuthField
          ref={addressField}
          label="Email"
          error={addressError}
          type="email"
          autoComplete="username"
          placeholder="you@yourbusiness.com"
          required
          value={email}
          onChange={(event) => {
            setEmail(event.target.value);
            setAddressError("");
          }}
        />
        <AuthField
          label="Password"
          hint="8+ characters"
          type="password"
          autoComplete="new-password"
          placeholder="8+ characters"
          required
          minLength={8}
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
        {failure && <FormNotice tone="danger">{failure}</FormNotice>}
        <SubmitButton busy={busy} />
      </form>
    </AuthCard>
  );
}

/** With these errors, the request never reached the service. */
const NOT_REACHED = /\b(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH)\b/;

function reasonOf(failure: { code: string; message: string }): string {
  const { code, message } = failure;
  if (code === "NETWORK" && NOT_REACHED.test(message)) return cleanErrorMessage(failure);
  // The service may have created the account, and only the reply was lost.
  if (code === "NETWORK") {
    return "That took longer than expected. Your account may be ready: try signing in.";
  }
  return message || "Signup failed.";
}

function SubmitButton({ busy }: { busy: boolean }) {
  const [slow, setSlow] = useState(false);
  useEffect(() => {
    setSlow(false);
    if (!busy) return;
    const timer = setTimeout(() => setSlow(true), 2500);
    return () => clearTimeout(timer);
  }, [busy]);
  return (
    <PrimaryButton
      size="lg"
      loading={busy}
      loadingLabel={slow ? "Setting up your account…" : "Creating account…"}
      className="mt-2"
    >
      Create account →
    </PrimaryButton>
  );
}

function CheckEmail({ email, message, sender, onSignIn }: Unconfirmed & { onSignIn: () => void }) {
  return (
    <div className="flex flex-col gap-3">
      <p>
        {message ?? (
          <>
            We sent a link to <strong className="font-semibold">{email}</strong>. Open it, then come
            back here and sign in.
          </>
        )}
      </p>
      {sender && (
        <p className="text-muted text-small">
          Can't find it? Check your spam folder — the sender is {sender}.
        </p>
      )}
      <PrimaryButton type="button" size="lg" ref={takeFocus} onClick={onSignIn} className="mt-2">
        Go to sign in →
      </PrimaryButton>
    </div>
  );
}
