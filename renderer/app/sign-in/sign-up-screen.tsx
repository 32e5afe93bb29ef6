import type { AuthUser } from "../../../bridge/contract/session.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { bridge } from "../api/forward.ts";
import type { SignInPrefill } from "../stores/root.ts";
import { AccountForm } from "./account-form.tsx";

interface SignUpScreenProps {
  onSignedIn: (user: AuthUser) => Promise<void>;
  /** With a refused sign-up, which the sign-in screen goes on with. */
  onSignIn: (prefill?: SignInPrefill) => void;
}

export function SignUpScreen({ onSignedIn, onSignIn }: SignUpScreenProps) {
  return (
    <AccountForm
      title="Create an account"
      withName
      send={async ({ email, password, name }) => {
        const reply = await bridge.auth.signUp(email, password, name || undefined);
        return reply.ok && !reply.signedIn ? { ...reply, user: null } : reply;
      }}
      onSignedIn={onSignedIn}
    >
      <SecondaryButton onClick={() => onSignIn()}>Sign in</SecondaryButton>
    </AccountForm>
  );
}
