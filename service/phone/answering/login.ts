/**
 * The app's login at Twilio: a key that signs its tokens, and an application that tells its calls where to ask for
 * instructions.
 */
import type { Twilio } from "../../core/providers/twilio.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import { oneUploadAtATime } from "../../core/providers/twilio-hosting.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { isGone } from "../connection.ts";
import { addressOf, type Hosted, hostedFor } from "./hosted.ts";

export async function addLogin(
  { secrets }: Service,
  account: Account,
  twilio: Twilio,
  hosted: Hosted,
): Promise<void> {
  const calls = callsOf(twilio);
  // Stores each at once. Otherwise every failed try would leave another one at Twilio.
  if (!hosted.application_sid) {
    const { sid } = await calls.addApplication(addressOf(twilio, hosted, "/calls"));
    await writeWhenFree(account, (tx) =>
      tx.run("UPDATE twilio_functions SET application_sid = ?, home = NULL", sid),
    );
  }
  const { sid, secret } = await calls.addKey();
  await writeWhenFree(account, (tx) =>
    tx.run(
      "UPDATE twilio_functions SET key_sid = ?, key_secret = ?",
      sid,
      secrets.seal(secret, tx.userId),
    ),
  );
}

/** Creates the login again if the user has deleted it at Twilio. Otherwise the phone would never work again. */
export async function keepLogin(service: Service, account: Account, twilio: Twilio): Promise<void> {
  if (!(await isLoginGone(account, twilio))) return;
  await oneUploadAtATime(twilio, async () => {
    const hosted = hostedFor(account);
    if (!hosted || !(await isLoginGone(account, twilio))) return;
    // One of the two may still be there.
    await Promise.allSettled(loginRemovals(twilio, hosted));
    await addLogin(service, account, twilio, { ...hosted, application_sid: null });
  });
}

async function isLoginGone(account: Account, twilio: Twilio): Promise<boolean> {
  const { account_sid, key_sid, application_sid } = hostedFor(account) ?? {};
  if (account_sid !== twilio.login.accountSid || !key_sid || !application_sid) return false;
  return callsOf(twilio)
    .login(key_sid, application_sid)
    .then(() => false, isGone);
}

export function loginRemovals(twilio: Twilio, { key_sid, application_sid }: Hosted) {
  const calls = callsOf(twilio);
  return [
    ...(key_sid ? [calls.removeKey(key_sid)] : []),
    ...(application_sid ? [calls.removeApplication(application_sid)] : []),
  ];
}
