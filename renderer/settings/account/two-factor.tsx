/** Turns two-factor sign-in on and off, and gives out new recovery codes. */
import { useState } from "react";
import type { MfaSetupReply } from "../../../domain/api/identity.ts";
import { bridge } from "../../api/forward.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { AccountForm, CodeInput, PasswordInput } from "./form.tsx";
import { RecoveryCodes } from "./recovery-codes.tsx";
import { TwoFactorSetup } from "./two-factor-setup.tsx";
import { useRequest } from "./use-request.ts";

interface TwoFactorSectionProps {
  userId: string;
  userEmail: string;
  enabled: boolean;
  onEnabled: (enabled: boolean) => void;
}

/** What is shown besides the state: each view begins empty and forgets its secrets when it goes. */
type View =
  | { name: "idle"; again?: true }
  | { name: "password" | "disable" | "regen" }
  | { name: "setup"; setup: MfaSetupReply }
  | { name: "codes"; codes: string[] };

export function TwoFactorSection({ userId, userEmail, enabled, onEnabled }: TwoFactorSectionProps) {
  const [view, setView] = useState<View>({ name: "idle" });
  const back = () => setView({ name: "idle", again: true });
  const showCodes = ({ recovery_codes: codes }: { recovery_codes: string[] }) =>
    setView({ name: "codes", codes });

  switch (view.name) {
    case "password":
      return (
        <PasswordStep
          onCancel={back}
          onSetup={(setup) => setView({ name: "setup", setup })}
          ask={(password) => bridge.auth.mfaSetup(userId, userEmail, password)}
        />
      );
    case "setup":
      return (
        <TwoFactorSetup
          {...view.setup}
          onCancel={back}
          ask={(code) => bridge.auth.mfaVerify(userId, code)}
          onVerified={(reply) => {
            onEnabled(true);
            showCodes(reply);
          }}
        />
      );
    case "codes":
      return <RecoveryCodes codes={view.codes} onDone={back} />;
    case "disable":
      return (
        <DisableStep
          onCancel={back}
          ask={(proof) => bridge.auth.mfaDisable(userId, proof)}
          onDisabled={() => {
            onEnabled(false);
            back();
          }}
        />
      );
    case "regen":
      return (
        <NewCodesStep
          onCancel={back}
          ask={(code) => bridge.auth.mfaRegenerateRecovery(userId, code)}
          onCodes={showCodes}
        />
      );
    default:
      return <Idle enabled={enabled} takesFocus={view.again === true} onView={setView} />;
  }
}

interface IdleProps {
  enabled: boolean;
  /** Who works by keyboard goes on where the last view was. */
  takesFocus: boolean;
  onView: (view: View) => void;
}

const Idle = ({ enabled, takesFocus, onView }: IdleProps) => (
  <div className="flex flex-wrap items-center gap-x-4 gap-y-3 p-4">
    <div className="min-w-60 flex-1">
      <h3 className="flex items-center gap-2 text-lead">
        Two-factor authentication
        <StatusPill tone={enabled ? "success" : "neutral"}>{enabled ? "On" : "Off"}</StatusPill>
      </h3>
      <p className="mt-1 text-second">
        {enabled
          ? "On — sign-in requires a code from your authenticator app."
          : "Off — anyone with your password can sign in."}
      </p>
    </div>
    {enabled ? (
      <div className="flex flex-wrap gap-2">
        <SecondaryButton autoFocus={takesFocus} onClick={() => onView({ name: "disable" })}>
          Disable MFA
        </SecondaryButton>
        <SecondaryButton onClick={() => onView({ name: "regen" })}>
          New recovery codes
        </SecondaryButton>
      </div>
    ) : (
      <SecondaryButton autoFocus={takesFocus} onClick={() => onView({ name: "password" })}>
        Enable two-factor
      </SecondaryButton>
    )}
  </div>
);

type Auth = typeof bridge.auth;

interface PasswordStepProps {
  ask: (password: string) => ReturnType<Auth["mfaSetup"]>;
  onSetup: (setup: MfaSetupReply) => void;
  onCancel: () => void;
}

function PasswordStep({ ask, onSetup, onCancel }: PasswordStepProps) {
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
        const setup = await request.ask(() => ask(password));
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
  ask: (proof: { code?: string; password?: string }) => ReturnType<Auth["mfaDisable"]>;
  onDisabled: () => void;
  onCancel: () => void;
}

function DisableStep({ ask, onDisabled, onCancel }: DisableStepProps) {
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
        if (await request.ask(() => ask(proof))) onDisabled();
      }}
    >
      <CodeInput
        autoFocus
        label="Code from your authenticator"
        placeholder="6-digit code"
        value={code}
        onChange={setCode}
      />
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

function NewCodesStep({ ask, onCodes, onCancel }: NewCodesStepProps) {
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
        const reply = await request.ask(() => ask(code));
        if (reply) onCodes(reply);
      }}
    >
      <CodeInput
        autoFocus
        label="Code from your authenticator"
        placeholder="6-digit code"
        value={code}
        onChange={setCode}
      />
    </AccountForm>
  );
}
