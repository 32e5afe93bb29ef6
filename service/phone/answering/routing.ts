/** Makes Twilio send a number's calls to the function, or to their former address again. */
import { publicAddress } from "../../core/http/public-address.ts";
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import type { OwnedNumber, Twilio } from "../../core/providers/twilio.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, update } from "../../core/store/account.ts";
import { twilioFor } from "../connection.ts";
import {
  callsComeHere,
  findOwned,
  type Line,
  lineOf,
  restoreAddresses,
  storeLine,
} from "../lines.ts";
import { numberById, numbersOf } from "../numbers.ts";
import { addressOf, hostedFor, isOfHalvery } from "./hosted.ts";
import { setUpAnswering } from "./hosting.ts";

export const endedPath = (accountId: string) => `/twilio/${accountId}/calls`;

/** Makes Twilio ask the function what to do with calls to the number. */
export async function routeCallsHere(
  service: Service,
  account: Account,
  id: string,
): Promise<void> {
  const { phone_number } = numberById(account, id);
  const twilio = twilioFor(service, account);
  const owned = await findOwned(twilio, phone_number, lineOf(account, phone_number)?.account_sid);
  if (!owned) throw refuse("NOT_FOUND", "This number is no longer on your Twilio account.");
  account.write((tx) => storeLine(tx, owned));
  if (owned.account_sid !== twilio.login.accountSid) {
    throw refuse(
      "TWILIO_REFUSED",
      "This number belongs to a subaccount at Twilio, whose calls can't reach the app. Move it to your main account there.",
    );
  }
  const address = addressOf(twilio, await setUpAnswering(service, account), "/calls");
  const isOurs = owned.voice_url === address || callsComeHere(lineOf(account, phone_number), owned);
  await twilio.configure(owned, {
    VoiceUrl: address,
    VoiceMethod: "POST",
    // Twilio would prefer each of these to the address.
    ...(owned.voice_application_sid && { VoiceApplicationSid: "" }),
    ...(owned.trunk_sid && { TrunkSid: "" }),
  });
  account.write((tx) => {
    update(tx, "twilio_numbers", id, { problem: null });
    tx.run(
      `UPDATE twilio_lines SET former_voice = iif(?, coalesce(former_voice, '{}'), ?), voice_address = ?, updated_at = ?
       WHERE phone_number = ?`,
      Number(isOurs),
      JSON.stringify(routeOf(owned)),
      address,
      tx.now,
      phone_number,
    );
    // Twilio has to report the ended calls of this number too.
    tx.run("UPDATE twilio_functions SET home = NULL");
    schedule(tx, { kind: "phone.ask", key: "account", dueAt: tx.now });
  });
}

export const routeCallsJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id } }) {
    const number = numbersOf(account).find((number) => number.id === id);
    if (number?.voice_enabled) await routeCallsHere(service, account, id);
  },
};

/** With a public address, makes Twilio report ended calls. */
export async function reportEndedCalls(service: Service, account: Account): Promise<void> {
  const base = publicAddress(service);
  const home = base && base + endedPath(account.id);
  const hosted = hostedFor(account);
  if (!home || !hosted?.application_sid || hosted.home === home) return;
  const twilio = twilioFor(service, account);
  const callback = { StatusCallback: home, StatusCallbackMethod: "POST" };
  await callsOf(twilio).configureApplication(hosted.application_sid, callback);
  const lines = account.all<Line>("SELECT * FROM twilio_lines WHERE former_voice IS NOT NULL");
  for (const line of lines) {
    const owned = await findOwned(twilio, line.phone_number, line.account_sid);
    if (owned && callsComeHere(line, owned)) await twilio.configure(owned, callback);
  }
  account.write((tx) => tx.run("UPDATE twilio_functions SET home = ?", home));
}

const routeOf = (owned: OwnedNumber) => ({
  // Another computer with Halvery may be disconnected too, and then its address no longer works.
  VoiceUrl: isOfHalvery(owned.voice_url) ? "" : owned.voice_url,
  VoiceMethod: owned.voice_method || "POST",
  StatusCallback: owned.status_callback,
  StatusCallbackMethod: owned.status_callback_method || "POST",
  ...(owned.voice_application_sid && { VoiceApplicationSid: owned.voice_application_sid }),
  ...(owned.trunk_sid && { TrunkSid: owned.trunk_sid }),
});

export async function restoreCallAddress(
  account: Account,
  twilio: Twilio,
  line: Line,
): Promise<void> {
  await restoreAddresses(account, twilio, line, "calls");
  account.write((tx) =>
    update(tx, "twilio_lines", line.id, { former_voice: null, voice_address: null }),
  );
}
