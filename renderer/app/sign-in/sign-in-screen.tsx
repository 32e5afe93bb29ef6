import type { AuthUser } from "../../../bridge/contract/session.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { bridge } from "../api/forward.ts";
import type { SignInPrefill } from "../stores/root.ts";
import { AccountForm } from "./account-form.tsx";

interface SignInScreenProps {
  prefill: SignInPrefill | null;
  onSignedIn: (user: AuthUser) => Promise<void>;
  onSignUp: () => void;
}

export function SignInScreen({ prefill, onSignedIn, onSignUp }: SignInScreenProps) {
  return (
    <AccountForm
      title="Sign in"
      notice={prefill?.message}
      send={({ email, password }) => bridge.auth.signIn(email, password)}
      onSignedIn={onSignedIn}
    >
      <SecondaryButton onClick={onSignUp}>Create an account</SecondaryButton>
    </AccountForm>
  );
}
