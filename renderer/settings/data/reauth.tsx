import { useEffect, useState } from "react";
import { bridge } from "../../api/forward.ts";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";

interface ReauthFieldsProps {
  passwordLabel?: string;
  password: string;
  onPassword: (password: string) => void;
  code: string;
  onCode: (code: string) => void;
  /** True if two-factor sign-in is on. Null if unknown. */
  mfa: boolean | null;
  disabled: boolean;
  error?: string | null;
}

export function ReauthFields(props: ReauthFieldsProps) {
  const { passwordLabel = "Your account password", password, code, mfa, disabled, error } = props;
  return (
    <>
      <FormField label={passwordLabel}>
        <TextInput
          type="password"
          autoComplete="current-password"
          disabled={disabled}
          value={password}
          onChange={({ target }) => props.onPassword(target.value)}
        />
      </FormField>
      {mfa !== false && (
        <FormField
          label={
            <>
              Authenticator code or recovery code
              {mfa === null && (
                <span className="font-normal text-muted"> (only if two-factor is on)</span>
              )}
            </>
          }
        >
          <TextInput
            placeholder="123456"
            autoComplete="one-time-code"
            autoCapitalize="off"
            spellCheck={false}
            disabled={disabled}
            value={code}
            onChange={({ target }) => props.onCode(target.value)}
            className="font-mono"
          />
        </FormField>
      )}
      {error && (
        <p role="alert" className="text-danger">
          {error}
        </p>
      )}
    </>
  );
}

/** Returns null if unknown. Loads the status again whenever `active` becomes true. */
export function useMfaStatus(active: boolean): boolean | null {
  const [enabled, setEnabled] = useState<boolean | null>(null);
  useEffect(() => {
    if (!active) return;
    setEnabled(null);
    let isCurrent = true;
    bridge.auth.mfaStatus().then(
      (status) => isCurrent && setEnabled(status.enabled ?? null),
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [active]);
  return enabled;
}
