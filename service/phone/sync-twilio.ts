/**
 * Compares what should exist at Twilio with what does, because others change things there too. Creates what is missing,
 * and deletes what isn't needed any more. If somebody has sent a number's calls elsewhere, the user is told.
 */
import type { TwilioNumber } from "../../domain/api/phone.ts";
import type { JobHandler } from "../core/jobs/jobs.ts";
import type { Twilio } from "../core/providers/twilio.ts";
import { Refusal } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, update } from "../core/store/account.ts";
import { addressOf, hostedFor, isOfHalvery } from "./answering/hosted.ts";
import { updateAnswering } from "./answering/hosting.ts";
import { keepLogin } from "./answering/login.ts";
import { restoreCallAddress, routeCallsHere } from "./answering/routing.ts";
import { scheduleNext, updateAnsweringSoon } from "./answering/scheduling.ts";
import { connectedTwilio, mainAccount, storeLoginProblem } from "./connection.ts";
import {
  callsComeHere,
  findOwned,
  lineOf,
  restoreDisconnected,
  routeTextsHere,
  storeLine,
  textsComeHere,
} from "./lines.ts";
import { numbersOf } from "./numbers.ts";

const INTERVAL_MS = 15 * 60_000;

const running = new Map<string, Promise<void>>();

/** Waits for a running comparison. It could create things again that are being deleted. */
export const waitForSync = async (account: Account): Promise<void> =>
  running.get(account.id)?.catch(() => {});

export const syncJob: JobHandler = {
  async run({ service, account }) {
    try {
      const twilio = connectedTwilio(service, account);
      const look = twilio && syncTwilio(service, account, twilio);
      if (look) running.set(account.id, look);
      await look?.finally(() => running.delete(account.id));
      storeLoginProblem(account);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      console.debug("[phone] Twilio could not be looked at:", error.message);
      storeLoginProblem(account, error);
    }
    return (tx) => {
      if (mainAccount(tx)) scheduleNext(tx, "phone.look", INTERVAL_MS);
    };
  },
};

async function syncTwilio(service: Service, account: Account, twilio: Twilio): Promise<void> {
  await restoreDisconnected(account, twilio);
  try {
    await updateAnswering(service, account, { isThorough: true });
    await keepLogin(service, account, twilio);
  } catch (error) {
    // The numbers are checked all the same.
    if (!(error instanceof Refusal) || error.code !== "TWILIO_REFUSED") throw error;
    console.warn("[phone] What answers calls could not be renewed:", error.message);
  }
  account.write(updateAnsweringSoon);
  for (const number of numbersOf(account)) {
    const problem = await repairNumber(service, account, twilio, number);
    if (problem !== number.problem) {
      account.write((tx) => update(tx, "twilio_numbers", number.id, { problem }));
    }
  }
}

/** Repairs what can be repaired, and returns the problem that remains. */
async function repairNumber(
  service: Service,
  account: Account,
  twilio: Twilio,
  { id, phone_number, voice_enabled }: TwilioNumber,
): Promise<string | null> {
  const owned = await findOwned(twilio, phone_number, lineOf(account, phone_number)?.account_sid);
  if (!owned) return "This number is no longer on your Twilio account: nobody reaches you there.";
  account.write((tx) => storeLine(tx, owned));
  const line = lineOf(account, phone_number);
  // The service may have got its public address after the number, or a new one.
  if (!line?.former || textsComeHere(account, owned)) {
    await routeTextsHere(service, account, twilio, owned);
  }
  if (!voice_enabled) {
    if (line?.former_voice) await restoreCallAddress(account, twilio, line);
    return null;
  }

  const hosted = hostedFor(account);
  const isRoutedHere = callsComeHere(line, owned);
  if (isRoutedHere && hosted && owned.voice_url === addressOf(twilio, hosted, "/calls"))
    return null;
  // The calls never came here, as after a restore. Another computer may still answer them.
  const isFree = !line?.voice_address && !isOfHalvery(owned.voice_url);
  if (!isRoutedHere && !isFree) {
    return "Calls to this number are answered elsewhere: somebody has changed that at Twilio, or on another computer. “Reconfigure” has them come here again.";
  }
  try {
    await routeCallsHere(service, account, id);
    return null;
  } catch (error) {
    if (error instanceof Refusal && ["TWILIO_REFUSED", "CONFLICT"].includes(error.code)) {
      return error.message;
    }
    throw error;
  }
}
