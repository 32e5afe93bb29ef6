import type { SecondFactor } from "../../../domain/api/identity.ts";
import { takeFocus } from "../../ui/focus.ts";
import { AuthField, TextLink } from "./auth-card.tsx";

export type SecondFactorKind = "mfa_code" | "recovery_code";

export function factorOf(kind: SecondFactorKind | null, code: string): SecondFactor | undefined {
  if (!kind) return undefined;
  return kind === "mfa_code" ? { mfa_code: code } : { recovery_code: code };
}

interface SecondFactorFieldProps {
  kind: SecondFactorKind;
  onKind: (kind: SecondFactorKind) => void;
  code: string;
  onCode: (code: string) => void;
}

const FIELDS = {
  mfa_code: { label: "Authenticator code", placeholder: "123 456", length: 6 },
  recovery_code: { label: "Recovery code", placeholder: "XXXX-XXXX", length: 9 },
};

export function SecondFactorField({ kind, onKind, code, onCode }: SecondFactorFieldProps) {
  const { label, placeholder, length } = FIELDS[kind];
  const byAuthenticator = kind === "mfa_code";
  return (
    <div className="flex flex-col items-start gap-2">
      <div className="w-full">
        <AuthField
          key={kind}
          ref={takeFocus}
          label={label}
          placeholder={placeholder}
          inputMode={byAuthenticator ? "numeric" : "text"}
          autoComplete={byAuthenticator ? "one-time-code" : "off"}
          spellCheck={false}
          required
          value={code}
          // Not `maxLength`, because it counts spaces: a pasted "123 456" would lose its last digit.
          onChange={(event) => onCode(event.target.value.replace(/\s/g, "").slice(0, length))}
        />
      </div>
      <TextLink
        className="text-small"
        onClick={() => {
          onKind(byAuthenticator ? "recovery_code" : "mfa_code");
          onCode("");
        }}
      >
        {byAuthenticator
          ? "Lost your device? Use a recovery code"
          : "Use authenticator code instead"}
      </TextLink>
    </div>
  );
}
