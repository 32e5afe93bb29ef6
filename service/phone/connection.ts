/** The user's own Twilio account. Its login is stored encrypted, and sent to nobody but Twilio. */
import {
  type Twilio,
  type TwilioAccount,
  type TwilioLogin,
  twilioOf,
} from "../core/providers/twilio.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, insert, type Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";

interface StoredAccount {
  account_sid: string;
  friendly_name: string | null;
  type: string | null;
  auth_token: Uint8Array;
  /** Why Twilio refuses requests, as a message for the user. */
  problem: string | null;
}

export function connectedTwilio(service: Service, account: Account): Twilio | null {
  const main = mainAccount(account);
  return main ? twilioOf(service.env, loginOf(service, account, main)) : null;
}

export function twilioFor(service: Service, account: Account): Twilio {
  const twilio = connectedTwilio(service, account);
  if (twilio) return twilio;
  throw refuse(
    "TWILIO_NOT_CONNECTED",
    "Connect your Twilio account in Settings → Phone numbers first.",
  );
}

/** For code that works without Twilio. Returns null also if the saved login can't be read any more. */
export function twilioIfAny(service: Service, account: Account): Twilio | null {
  try {
    return connectedTwilio(service, account);
  } catch {
    return null;
  }
}

/** Only the user can fix the cause of these errors. Until then, Twilio refuses some or all requests. */
const ACCOUNT_PROBLEMS = ["TWILIO_LOGIN_REFUSED", "KEY_LOST", "INSUFFICIENT_CREDIT"];

export const isLoginRefused = (error: unknown): boolean =>
  error instanceof Refusal && ACCOUNT_PROBLEMS.includes(error.code);

/** Call this after each use of Twilio, so that the user is told of a refused login. */
export function storeLoginProblem(account: Account, failure?: unknown): void {
  if (failure && !isLoginRefused(failure)) return;
  const problem = failure ? (failure as Refusal).message : null;
  const main = mainAccount(account);
  if (!main || main.problem === problem) return;
  account.write((tx) =>
    tx.run("UPDATE twilio_accounts SET problem = ? WHERE is_main = 1", problem),
  );
}

/** Returns an error that makes a job wait until Twilio accepts requests again, together with all other jobs. */
export function awaitLogin(account: Account, failure: Refusal): Refusal {
  storeLoginProblem(account, failure);
  return refuse(failure.code, failure.message, { unreached: "Twilio" });
}

/** Returns whether something no longer exists at Twilio. */
export const isGone = (error: unknown): boolean =>
  error instanceof Refusal && (error.details as { twilio_code?: number }).twilio_code === 20404;

export function mainAccount(db: Db): StoredAccount | undefined {
  return db.get("SELECT * FROM twilio_accounts WHERE is_main = 1");
}

/** The secret with which Twilio signs requests for this account or subaccount. */
export function signingToken(service: Service, account: Account, accountSid: string) {
  const stored = account.get<StoredAccount>(
    "SELECT * FROM twilio_accounts WHERE account_sid = ?",
    accountSid,
  );
  return stored ? loginOf(service, account, stored).authToken : null;
}

export function storeConnection(
  tx: Tx,
  { secrets }: Service,
  login: TwilioLogin,
  main: TwilioAccount,
  subaccounts: TwilioAccount[],
): void {
  tx.run("DELETE FROM twilio_accounts");
  const add = ({ sid, friendly_name, type }: TwilioAccount, token: string, is_main: number) =>
    insert(tx, "twilio_accounts", {
      account_sid: sid,
      friendly_name,
      type,
      auth_token: secrets.seal(token, tx.userId),
      is_main,
    });
  add(main, login.authToken, 1);
  for (const account of subaccounts) if (account.auth_token) add(account, account.auth_token, 0);
}

function loginOf(
  { secrets }: Service,
  { id }: Account,
  { account_sid: accountSid, auth_token }: StoredAccount,
): TwilioLogin {
  try {
    return { accountSid, authToken: secrets.open(auth_token, id) };
  } catch {
    throw refuse(
      "KEY_LOST",
      "The saved login for Twilio can't be read any more. Connect your Twilio account again.",
    );
  }
}
