/** Whether somebody is who they say: by password, and by a code where the account asks for one. */
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { plainCode, stepOfCode } from "./codes.ts";
import { type Identity, identityById } from "./directory.ts";
import { isPassword } from "./passwords.ts";
import { limitTries } from "./tries.ts";

export interface Proof {
  password?: string;
  code?: string;
}

/** Before what can't be undone: the password again, and a code when two-factor sign-in is on. */
export function proveUser(
  service: Service,
  userId: string,
  { password = "", code }: Proof,
): Promise<Identity> {
  return limitTries(service, `prove:${userId}`, async () => {
    const identity = identityById(service.directory, userId);
    await checkPassword(identity, password);
    checkSecondFactor(service, identity, code);
    return identity;
  });
}

export async function checkPassword(identity: Identity, password: string): Promise<void> {
  if (!identity.password_hash) {
    throw refuse(
      "WRONG_PASSWORD",
      "This account has no password yet. Sign out and choose Forgot password to set one.",
    );
  }
  if (!(await isPassword(password, identity.password_hash))) {
    throw refuse("WRONG_PASSWORD", "That password isn't right.");
  }
}

/** Lets accounts without two-factor sign-in pass. */
export function checkSecondFactor(service: Service, identity: Identity, code = ""): void {
  if (!identity.mfa_enabled_at) return;
  if (!code.trim()) {
    throw refuse("MFA_REQUIRED", "Enter the code from your authenticator app, or a recovery code.");
  }
  checkCode(service, identity, code);
}

/** Uses up a code of the authenticator or a recovery code; neither is good twice. */
export function checkCode(service: Service, identity: Identity, typed: string): void {
  const code = plainCode(typed);
  const used = /^\d{6}$/.test(code)
    ? useAuthenticatorCode(service, identity, code)
    : useRecoveryCode(service, identity, code);
  if (!used) {
    throw refuse("WRONG_CODE", "That code isn't right, or it was used already. Try the next one.");
  }
}

function useAuthenticatorCode(service: Service, identity: Identity, code: string): boolean {
  const { id, mfa_secret } = identity;
  if (!mfa_secret) return false;
  const secret = Buffer.from(service.secrets.open(mfa_secret, id), "hex");
  const step = stepOfCode(secret, code, service.now());
  if (step === null) return false;
  const changed = service.directory.run(
    "UPDATE identities SET mfa_last_step = ? WHERE id = ? AND mfa_last_step < ?",
    step,
    id,
    step,
  );
  return changed > 0;
}

function useRecoveryCode({ directory, secrets }: Service, { id }: Identity, code: string): boolean {
  const hash = secrets.hash(`${id}:${code}`);
  return directory.run("DELETE FROM recovery_codes WHERE user_id = ? AND hash = ?", id, hash) > 0;
}
