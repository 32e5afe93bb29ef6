/** The app's own login at Twilio: a key that signs its tokens, and where its calls ask what to do. */
import type { Twilio } from "../../ground/providers/twilio.ts";
import { callsOf } from "../../ground/providers/twilio-calls.ts";
import { inTurn } from "../../ground/providers/twilio-hosting.ts";
import type { Service } from "../../ground/service.ts";
import type { Account } from "../../ground/store/account.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";
import { isGone } from "../connection.ts";
import { addressOf, type Hosted, hostedFor } from "./hosted.ts";

export async function addLogin(
  { secrets }: Service,
  account: Account,
  twilio: Twilio,
  hosted: Hosted,
): Promise<void> {
  const calls = callsOf(twilio);
  // Each is written down at once: where the other fails, there would be one more with every try.
  if (!hosted.application_sid) {
    const { sid } = await calls.addApplication(addressOf(twilio, hosted, "/calls"));
    await writeUnlocked(account, (tx) =>
      tx.run("UPDATE twilio_functions SET application_sid = ?, home = NULL", sid),
    );
  }
  const { sid, secret } = await calls.addKey();
  await writeUnlocked(account, (tx) =>
    tx.run(
      "UPDATE twilio_functions SET key_sid = ?, key_secret = ?",
      sid,
      secrets.seal(secret, tx.userId),
    ),
  );
}

/** Whoever tidies up their keys at Twilio would else silence the phone for good. */
export async function keepLogin(service: Service, account: Account, twilio: Twilio): Promise<void> {
  if (!(await isLoginGone(account, twilio))) return;
  await inTurn(twilio, async () => {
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
