/** Shown if sign-in fails because the address isn't confirmed. */
import { useEffect, useState } from "react";
import { requestMail } from "../../api/account-mail.ts";
import { TextLink } from "./auth-card.tsx";

type Resend = "idle" | "sending" | "error" | { to: string; message?: string };

interface ResendLinkProps {
  email: string;
  /** A new refusal shows the link again. */
  refusal: object;
}

export function ResendLink({ email, refusal }: ResendLinkProps) {
  const [state, setState] = useState<Resend>("idle");
  useEffect(() => setState("idle"), [refusal]);
  const address = email.trim().toLowerCase();

  async function resend() {
    setState("sending");
    const outcome = await requestMail("/resend-verification", address);
    setState(outcome?.ok ? { ...outcome, to: address } : "error");
  }

  if (typeof state === "object") {
    return (
      <p role="status">
        {state.message ?? (
          <>
            Verification email re-sent to <strong className="font-semibold">{state.to}</strong>.
            Check your inbox and spam folder.
          </>
        )}
      </p>
    );
  }
  return (
    <TextLink onClick={resend} disabled={state === "sending" || address === ""}>
      {LABELS[state]}
    </TextLink>
  );
}

const LABELS = {
  idle: "Resend verification email →",
  sending: "Sending verification email…",
  error: "Could not resend. Try again",
};
