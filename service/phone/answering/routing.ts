/** Numbers whose calls come to us, and where they went before. */
import { publicAddress } from "../../ground/http/public-address.ts";
import { type JobHandler, schedule } from "../../ground/jobs/jobs.ts";
import type { OwnedNumber, Twilio } from "../../ground/providers/twilio.ts";
import { callsOf } from "../../ground/providers/twilio-calls.ts";
import { refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import type { Account } from "../../ground/store/account.ts";
import { isGone, twilioFor } from "../connection.ts";
import { type Line, lineOf, numberById, numbersOf } from "../numbers.ts";
import { addressOf, forgetHosted, hostedFor, setUpAnswering } from "./hosting.ts";

export const endedPath = (accountId: string) => `/twilio/${accountId}/calls`;

/** Has Twilio ask the function what to do with calls to the number. */
export async function takeCalls(service: Service, account: Account, id: string): Promise<void> {
  const { phone_number } = numberById(account, id);
  const twilio = twilioFor(service, account);
  const line = lineOf(account, phone_number);
  const [owned] = line ? await twilio.numbers(line.account_sid, phone_number) : [];
  if (!owned) {
    throw refuse("NOT_FOUND", "This number is no longer on your Twilio account.");
  }
  if (owned.account_sid !== twilio.login.accountSid) {
    throw refuse(
      "TWILIO_REFUSED",
      "This number belongs to a subaccount at Twilio, whose calls can't reach the app. Move it to your main account there.",
    );
  }
  const hosted = await setUpAnswering(service, account).catch(async (error) => {
    // Somebody tidied up at Twilio.
    if (!isGone(error)) throw error;
    forgetHosted(account);
    return setUpAnswering(service, account);
  });
  const address = addressOf(twilio, hosted, "/calls");
  const former = owned.voice_url === address ? "{}" : JSON.stringify(routeOf(owned));
  await twilio.configure(owned, {
    VoiceUrl: address,
    VoiceMethod: "POST",
    // Each of these would go before the address.
    ...(owned.voice_application_sid && { VoiceApplicationSid: "" }),
    ...(owned.trunk_sid && { TrunkSid: "" }),
  });
  account.write((tx) => {
    tx.run(
      "UPDATE twilio_lines SET former_voice = coalesce(former_voice, ?), updated_at = ? WHERE phone_number = ?",
      former,
      tx.now,
      phone_number,
    );
    // Its calls are to be told of, too.
    tx.run("UPDATE twilio_functions SET home = NULL");
    schedule(tx, { kind: "phone.ask", key: "account", dueAt: tx.now });
  });
}

export const takingCalls: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id } }) {
    const number = numbersOf(account).find((one) => one.id === id);
    if (number?.voice_enabled) await takeCalls(service, account, id);
  },
};

/** Where strangers reach the service, Twilio is to say when a call has ended. */
export async function hearOfCalls(service: Service, account: Account): Promise<void> {
  const base = publicAddress(service);
  const home = base && base + endedPath(account.id);
  const hosted = hostedFor(account);
  if (!home || !hosted?.application_sid || hosted.home === home) return;
  const twilio = twilioFor(service, account);
  const callback = { StatusCallback: home, StatusCallbackMethod: "POST" };
  await callsOf(twilio).configureApplication(hosted.application_sid, callback);
  const lines = account.all<Line>("SELECT * FROM twilio_lines WHERE former_voice IS NOT NULL");
  for (const line of lines) await twilio.configure(line, callback);
  account.write((tx) => tx.run("UPDATE twilio_functions SET home = ?", home));
}

const routeOf = (owned: OwnedNumber) => ({
  VoiceUrl: owned.voice_url,
  VoiceMethod: owned.voice_method || "POST",
  StatusCallback: owned.status_callback,
  StatusCallbackMethod: owned.status_callback_method || "POST",
  ...(owned.voice_application_sid && { VoiceApplicationSid: owned.voice_application_sid }),
  ...(owned.trunk_sid && { TrunkSid: owned.trunk_sid }),
});

/** Its calls go where they went before. */
export async function giveCallsBack(account: Account, twilio: Twilio, line: Line): Promise<void> {
  const former = JSON.parse(line.former_voice ?? "{}");
  if (Object.keys(former).length > 0) await twilio.configure(line, former);
  account.write((tx) =>
    tx.run("UPDATE twilio_lines SET former_voice = NULL WHERE phone_number = ?", line.phone_number),
  );
}
