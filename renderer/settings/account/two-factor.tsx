import { useState } from "react";
import type { MfaSetupReply } from "../../../domain/api/identity.ts";
import { bridge } from "../../api/forward.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { RecoveryCodes } from "./recovery-codes.tsx";
import { TwoFactorSetup } from "./two-factor-setup.tsx";
import { DisableStep, NewCodesStep, PasswordStep } from "./two-factor-steps.tsx";

interface TwoFactorSectionProps {
  userId: string;
  userEmail: string;
  enabled: boolean;
  onEnabled: (enabled: boolean) => void;
}

/** Each view has its own state, so that passwords and codes are forgotten when it closes. */
type View =
  | { name: "status"; isBack?: true }
  | { name: "password" | "disable" | "regen" }
  | { name: "setup"; setup: MfaSetupReply }
  | { name: "codes"; codes: string[] };

export function TwoFactorSection({ userId, userEmail, enabled, onEnabled }: TwoFactorSectionProps) {
  const [view, setView] = useState<View>({ name: "status" });
  const back = () => setView({ name: "status", isBack: true });
  const showCodes = ({ recovery_codes: codes }: { recovery_codes: string[] }) =>
    setView({ name: "codes", codes });

  switch (view.name) {
    case "password":
      return (
        <PasswordStep
          onCancel={back}
          onSetup={(setup) => setView({ name: "setup", setup })}
          send={(password) => bridge.auth.mfaSetup(userId, userEmail, password)}
        />
      );
    case "setup":
      return (
        <TwoFactorSetup
          {...view.setup}
          onCancel={back}
          send={(code) => bridge.auth.mfaVerify(userId, code)}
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
          send={(proof) => bridge.auth.mfaDisable(userId, proof)}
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
      return <Status enabled={enabled} takesFocus={view.isBack === true} onView={setView} />;
  }
}

interface StatusProps {
  enabled: boolean;
  /** Takes the focus after another view has closed, for keyboard users. */
  takesFocus: boolean;
  onView: (view: View) => void;
}

const Status = ({ enabled, takesFocus, onView }: StatusProps) => (
  <div className="flex flex-wrap items-center gap-x-4 gap-y-3 p-4">
    <div className="min-w-60 flex-1">
      <h2 className="flex items-center gap-2 font-medium">
        Two-factor authentication
        <StatusPill tone={enabled ? "success" : "neutral"}>{enabled ? "On" : "Off"}</StatusPill>
      </h2>
      <p className="text-second">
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
