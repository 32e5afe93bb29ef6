/** Resets a password without an email. Only for accounts on this computer. */
import { type FormEvent, useState } from "react";
import { bridge } from "../../api/forward.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { takeFocus } from "../../ui/focus.ts";
import { FormNotice } from "../../ui/form.tsx";
import { AuthField } from "./auth-card.tsx";

const MIN_LENGTH = 8;

export function NewPassword({ email }: { email: string }) {
  const [password, setPassword] = useState("");
  const [state, setState] = useState<"idle" | "busy" | "done">("idle");
  const [failure, setFailure] = useState("");

  async function submit(event: FormEvent) {
    event.preventDefault();
    setFailure("");
    setState("busy");
    try {
      const reply = await bridge.auth.setPasswordHere(email, password);
      if (!reply.ok) setFailure(cleanErrorMessage(reply));
      setState(reply.ok ? "done" : "idle");
    } catch (error) {
      setFailure(cleanErrorMessage(error));
      setState("idle");
    }
  }

  if (state === "done") {
    return (
      <div ref={takeFocus} tabIndex={-1} role="status" className="outline-none">
        <FormNotice tone="success">Your password is changed. Sign in with it.</FormNotice>
      </div>
    );
  }
  return (
    <form noValidate onSubmit={submit} className="flex flex-col gap-3">
      <p className="wrap-anywhere">
        Your account is kept on this computer, so you can choose a new password for {email} right
        here. You will be signed out everywhere, and assistants have to be connected again.
      </p>
      <AuthField
        ref={takeFocus}
        label="New password"
        hint="8+ characters"
        type="password"
        autoComplete="new-password"
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      {failure && <FormNotice tone="danger">{failure}</FormNotice>}
      <PrimaryButton
        size="lg"
        loading={state === "busy"}
        loadingLabel="Saving…"
        disabled={password.length < MIN_LENGTH}
        className="mt-2"
      >
        Save password
      </PrimaryButton>
    </form>
  );
}
