import { useState } from "react";
import type { EmailChangeReply } from "../../../domain/api/identity.ts";
import { bridge } from "../../api/forward.ts";
import { TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { AccountForm, ExpandableForm, PasswordInput } from "./form.tsx";
import { useRequest } from "./use-request.ts";

const ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]{2,}$/;

interface LoginEmailChangeProps {
  email: string;
  mfaOn: boolean;
  /** Called only if the address has changed at once, without a confirmation link. */
  onChanged: (email: string) => void;
}

export function LoginEmailChange({ email, mfaOn, onChanged }: LoginEmailChangeProps) {
  const [pending, setPending] = useState<EmailChangeReply | null>(null);
  return (
    <ExpandableForm
      label="Change login email"
      onOpen={() => setPending(null)}
      note={pending?.pending_email && <PendingNote {...pending} current={email} />}
    >
      {(close) => (
        <LoginEmailForm
          email={email}
          mfaOn={mfaOn}
          onCancel={close}
          onRequested={(reply, address) => {
            setPending(reply);
            close();
            if (!reply.pending_email) onChanged(address);
          }}
        />
      )}
    </ExpandableForm>
  );
}

function PendingNote({ pending_email, message, current }: EmailChangeReply & { current: string }) {
  const address = <strong className="font-semibold text-ink">{pending_email}</strong>;
  return (
    <span role="status">
      {message ? (
        <>
          {message} It confirms {address}.
        </>
      ) : (
        <>We sent a confirmation link to {address}.</>
      )}{" "}
      Your login email changes when you click it; the link works once, for 24 hours. Until then,
      keep signing in with {current}.
    </span>
  );
}

interface LoginEmailFormProps {
  email: string;
  mfaOn: boolean;
  onCancel: () => void;
  onRequested: (reply: EmailChangeReply, address: string) => void;
}

function LoginEmailForm({ email, mfaOn, onCancel, onRequested }: LoginEmailFormProps) {
  const request = useRequest();
  const [address, setAddress] = useState("");
  const [password, setPassword] = useState("");
  const [code, setCode] = useState("");
  const [isCodeRequired, setCodeRequired] = useState(false);
  const session = useLoad(() => bridge.auth.getActiveSession(), []);
  /** An account on the user's own computer doesn't need a confirmation link. */
  const isLocalAccount = session.state === "loaded" && session.value?.ownComputer === true;
  const needsCode = mfaOn || isCodeRequired;
  const new_email = address.trim();

  async function send() {
    const reply = await request.run(async () => {
      const body = { new_email, password, ...(needsCode && { code: code.trim() }) };
      const reply = await bridge.auth.requestEmailChange(body);
      // Two-factor sign-in may have been turned on elsewhere since this page was loaded.
      if (!reply.ok && reply.code === "MFA_REQUIRED") setCodeRequired(true);
      return reply;
    });
    if (reply) onRequested(reply, new_email);
  }

  return (
    <AccountForm
      title="Change login email"
      hint={
        isLocalAccount
          ? `Now: ${email}. It changes at once.`
          : `Now: ${email}. We send a link to the new address; your old address gets a notice once it changes.`
      }
      request={request}
      submit={isLocalAccount ? "Change login email" : "Send confirmation link"}
      busyLabel={isLocalAccount ? "Changing…" : "Sending…"}
      ready={ADDRESS.test(new_email) && password !== "" && (!needsCode || code.trim() !== "")}
      onSubmit={send}
      onCancel={onCancel}
    >
      <TextInput
        autoFocus
        type="email"
        aria-label="New email address"
        placeholder="New email address"
        autoComplete="off"
        value={address}
        onChange={({ target }) => setAddress(target.value)}
      />
      <PasswordInput placeholder="Current password" value={password} onChange={setPassword} />
      {needsCode && (
        <TextInput
          aria-label="Authenticator code or a recovery code"
          placeholder="Authenticator code or a recovery code"
          autoComplete="one-time-code"
          autoCapitalize="off"
          spellCheck={false}
          value={code}
          onChange={({ target }) => setCode(target.value)}
        />
      )}
    </AccountForm>
  );
}
