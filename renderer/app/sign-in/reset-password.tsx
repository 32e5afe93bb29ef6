import { type FormEvent, useState } from "react";
import { requestMail } from "../../api/account-mail.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { takeFocus } from "../../ui/focus.ts";
import { FormNotice } from "../../ui/form.tsx";
import { AuthCard, AuthField, TextLink } from "./auth-card.tsx";
import { NewPassword } from "./new-password.tsx";

interface ResetPasswordProps {
  email: string;
  onBack: () => void;
}

type ResetReply = NonNullable<Awaited<ReturnType<typeof requestMail>>>;

export function ResetPassword(props: ResetPasswordProps) {
  const [email, setEmail] = useState(props.email);
  const [state, setState] = useState<"idle" | "busy" | "failed" | ResetReply>("idle");

  async function submit(event: FormEvent) {
    event.preventDefault();
    setState("busy");
    const outcome = await requestMail("/password/reset-request", email.trim().toLowerCase());
    // Show the same message after every reply, so that nobody can find out which accounts exist.
    setState(outcome ?? "failed");
  }

  const isLocalAccount = typeof state === "object" && state.isHere;
  return (
    <AuthCard
      title="Reset your password"
      sub={!isLocalAccount && "We'll email you a link to set a new one."}
      footer={<TextLink onClick={props.onBack}>Back to sign in</TextLink>}
    >
      {isLocalAccount ? (
        <NewPassword email={email.trim()} />
      ) : typeof state === "object" ? (
        <div ref={takeFocus} tabIndex={-1} role="status" className="outline-none">
          <FormNotice tone="success">
            {state.message
              ? `If an account exists for ${email}, a link is ready. ${state.message}`
              : `Check your email — if an account exists for ${email}, a reset link is on its way.`}
          </FormNotice>
        </div>
      ) : (
        <form onSubmit={submit} className="flex flex-col gap-3">
          <AuthField
            ref={takeFocus}
            label="Email"
            type="email"
            autoComplete="username"
            required
            value={email}
            onChange={(event) => setEmail(event.target.value)}
          />
          {state === "failed" && (
            <FormNotice tone="danger">
              Halvery can't reach your account. Check your connection.
            </FormNotice>
          )}
          <PrimaryButton
            size="lg"
            loading={state === "busy"}
            loadingLabel="Sending…"
            disabled={email.trim() === ""}
            className="mt-2"
          >
            Send reset link
          </PrimaryButton>
        </form>
      )}
    </AuthCard>
  );
}
