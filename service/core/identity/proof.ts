import { jwtVerify, SignJWT } from "jose";
import { HOUR_MS } from "../../../domain/durations.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { hashRecoveryCode, normalizeCode, stepOfCode } from "./codes.ts";
import { type Identity, identityById } from "./directory.ts";
import { isPassword } from "./passwords.ts";
import type { Session } from "./sessions.ts";
import { limitTries } from "./tries.ts";

export interface Proof {
  password?: string;
  code?: string;
}

/**
 * Asks for the password again, and for a code if two-factor sign-in is on. Use it before actions that can't be
 * undone.
 */
export function proveUser(
  service: Service,
  userId: string,
  { password = "", code }: Proof,
): Promise<Identity> {
  return limitTries(service, `prove:${userId}`, async () => {
    const identity = identityById(service.directory, userId);
    await checkPassword(identity, password);
    await checkSecondFactor(service, identity, code);
    return identity;
  });
}

/** Longer than any upload may take. */
const PROOF_VALID_MS = 2 * HOUR_MS;

/**
 * Makes a token that shows that the user has just proven who they are. Long uploads send it in place of a code, which
 * would expire before the upload ends.
 */
export function makeProof({ directory, now }: Service, { id }: Session): Promise<string> {
  return new SignJWT({ proven: id })
    .setProtectedHeader({ alg: "HS256" })
    .setExpirationTime(new Date(now().getTime() + PROOF_VALID_MS))
    .sign(directory.tokenKey);
}

export async function assertProven(
  { directory, now }: Service,
  { id }: Session,
  proof: string,
): Promise<void> {
  const read = await jwtVerify(proof, directory.tokenKey, {
    algorithms: ["HS256"],
    currentDate: now(),
  }).catch(() => null);
  if (read?.payload.proven !== id) {
    throw refuse("WRONG_PASSWORD", "Too much time has passed. Enter your password again.");
  }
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

/**
 * Refuses a sign-in whose password was replaced after it was checked. Call it in the transaction that stores the session or
 * key, because those that exist when the new password is saved are ended with it.
 */
export function assertPasswordUnchanged(
  { directory }: Service,
  { id, password_hash }: Pick<Identity, "id" | "password_hash">,
): void {
  const sql = "SELECT 1 FROM identities WHERE id = ? AND password_hash IS ?";
  if (!directory.get(sql, id, password_hash)) throw wrongLogin();
}

export const wrongLogin = () => refuse("INVALID_CREDENTIALS", "Invalid email or password.");

/** Lets accounts without two-factor sign-in pass. */
export async function checkSecondFactor(
  service: Service,
  identity: Identity,
  code = "",
): Promise<void> {
  if (!identity.mfa_enabled_at) return;
  if (!code.trim()) {
    throw refuse("MFA_REQUIRED", "Enter the code from your authenticator app, or a recovery code.");
  }
  await checkCode(service, identity, code);
}

/** Checks and uses up a code of the authenticator or a recovery code. No code works twice. */
export async function checkCode(
  service: Service,
  identity: Identity,
  typed: string,
): Promise<void> {
  const code = normalizeCode(typed);
  const used = /^\d{6}$/.test(code)
    ? useAuthenticatorCode(service, identity, code)
    : await useRecoveryCode(service, identity, code);
  if (!used) {
    // Throws if the service's key is lost, because then an older recovery code can't be checked and may be right.
    authenticatorSecret(service, identity);
    throw refuse("WRONG_CODE", "That code isn't right, or it was used already. Try the next one.");
  }
}

function useAuthenticatorCode(service: Service, identity: Identity, code: string): boolean {
  const { id } = identity;
  const secret = authenticatorSecret(service, identity);
  if (!secret) return false;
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

function authenticatorSecret(service: Service, { id, mfa_secret }: Identity): Buffer | null {
  if (!mfa_secret) return null;
  try {
    return Buffer.from(service.secrets.open(mfa_secret, id), "hex");
  } catch {
    throw refuse(
      "KEY_LOST",
      "This code can't be checked: the file secret.key is gone from the data folder of the account service. Use one of your newest recovery codes, or have the file put back.",
    );
  }
}

async function useRecoveryCode(
  { directory, secrets }: Service,
  { id }: Identity,
  code: string,
): Promise<boolean> {
  const used = directory.run(
    "DELETE FROM recovery_codes WHERE user_id = ? AND hash IN (?, ?)",
    id,
    await hashRecoveryCode(id, code),
    secrets.hash(`${id}:${code}`),
  );
  return used > 0;
}
