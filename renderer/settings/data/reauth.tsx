/** Who asks for what can't be undone shows the password again, and a code where two-factor sign-in is on. */
import { useEffect, useState } from "react";
import { bridge } from "../../api/forward.ts";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";

interface ReauthFieldsProps {
  /** Instead of the usual words. */
  passwordLabel?: string;
  password: string;
  onPassword: (password: string) => void;
  code: string;
  onCode: (code: string) => void;
  /** Whether two-factor sign-in is on; null when that isn't known. */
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

/** Asked anew each time that `active` becomes true; null while nobody can tell. */
export function useMfaStatus(active: boolean): boolean | null {
  const [enabled, setEnabled] = useState<boolean | null>(null);
  useEffect(() => {
    if (!active) return;
    setEnabled(null);
    let isWanted = true;
    bridge.auth.mfaStatus().then(
      (status) => isWanted && setEnabled(status.enabled ?? null),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [active]);
  return enabled;
}
