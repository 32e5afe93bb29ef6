import { useState } from "react";
import type { MfaSetupReply } from "../../../domain/api/identity.ts";
import type { bridge } from "../../api/forward.ts";
import { AccountForm, CodeInput, PasswordInput } from "./form.tsx";
import { useRequest } from "./use-request.ts";

type Auth = typeof bridge.auth;

interface PasswordStepProps {
  send: (password: string) => ReturnType<Auth["mfaSetup"]>;
  onSetup: (setup: MfaSetupReply) => void;
  onCancel: () => void;
}

export function PasswordStep({ send, onSetup, onCancel }: PasswordStepProps) {
  const request = useRequest();
  const [password, setPassword] = useState("");
  return (
    <AccountForm
      title="Turn on two-factor authentication"
      hint="Confirm it's you with your account password."
      request={request}
      submit="Continue"
      busyLabel="Checking…"
      ready={password !== ""}
      onCancel={onCancel}
      onSubmit={async () => {
        const setup = await request.run(() => send(password));
        if (setup) onSetup(setup);
      }}
    >
      <PasswordInput
        autoFocus
        placeholder="Account password"
        value={password}
        onChange={setPassword}
      />
    </AccountForm>
  );
}

interface DisableStepProps {
  send: (proof: { code?: string; password?: string }) => ReturnType<Auth["mfaDisable"]>;
  onDisabled: () => void;
  onCancel: () => void;
}

export function DisableStep({ send, onDisabled, onCancel }: DisableStepProps) {
  const request = useRequest();
  const [code, setCode] = useState("");
  const [password, setPassword] = useState("");
  return (
    <AccountForm
      title="Disable two-factor authentication"
      hint="Confirm with either a current code from your authenticator or your account password."
      request={request}
      submit="Disable MFA"
      busyLabel="Disabling…"
      danger
      ready={code !== "" || password !== ""}
      onCancel={onCancel}
      onSubmit={async () => {
        const proof = { ...(code && { code }), ...(password && { password }) };
        if (await request.run(() => send(proof))) onDisabled();
      }}
    >
      <CodeInput autoFocus placeholder="6-digit code" value={code} onChange={setCode} />
      <p className="text-muted text-small">— or —</p>
      <PasswordInput placeholder="Account password" value={password} onChange={setPassword} />
    </AccountForm>
  );
}

interface NewCodesStepProps {
  ask: (code: string) => ReturnType<Auth["mfaRegenerateRecovery"]>;
  onCodes: (reply: { recovery_codes: string[] }) => void;
  onCancel: () => void;
}

export function NewCodesStep({ ask, onCodes, onCancel }: NewCodesStepProps) {
  const request = useRequest();
  const [code, setCode] = useState("");
  return (
    <AccountForm
      title="Generate new recovery codes"
      hint="Any previous recovery codes will stop working. Enter a current TOTP code to confirm."
      request={request}
      submit="Generate new codes"
      busyLabel="Working…"
      ready={code !== ""}
      onCancel={onCancel}
      onSubmit={async () => {
        const reply = await request.run(() => ask(code));
        if (reply) onCodes(reply);
      }}
    >
      <CodeInput autoFocus placeholder="6-digit code" value={code} onChange={setCode} />
    </AccountForm>
  );
}
