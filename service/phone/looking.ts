/**
 * Every so often, what should be at Twilio is compared with what is there, since others change things there, too. What is
 * missing is put back, and what is to go is tried until it is gone. A number that somebody has pointed elsewhere stays so:
 * the user is told.
 */
import type { TwilioNumber } from "../../domain/api/phone.ts";
import type { JobHandler } from "../ground/jobs/jobs.ts";
import type { Twilio } from "../ground/providers/twilio.ts";
import { Refusal } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { type Account, update } from "../ground/store/account.ts";
import { addressOf, hostedFor, isOfHalvery } from "./answering/hosted.ts";
import { keepAnswering } from "./answering/hosting.ts";
import { keepLogin } from "./answering/login.ts";
import { answerAnew, scheduleNext } from "./answering/renewal.ts";
import { giveCallsBack, takeCalls } from "./answering/routing.ts";
import { connectedTwilio, mainAccount, noteAnswer } from "./connection.ts";
import {
  callsComeHere,
  findOwned,
  giveBackLetGo,
  keepLine,
  lineOf,
  pointHere,
  textsComeHere,
} from "./lines.ts";
import { numbersOf } from "./numbers.ts";

const EVERY = 15 * 60_000;

const underWay = new Map<string, Promise<void>>();

/** Whoever takes all away there waits for it, or something would be put there again. */
export const lookUnderWay = async (account: Account): Promise<void> =>
  underWay.get(account.id)?.catch(() => {});

export const looking: JobHandler = {
  async run({ service, account }) {
    try {
      const twilio = connectedTwilio(service, account);
      const look = twilio && lookThrough(service, account, twilio);
      if (look) underWay.set(account.id, look);
      await look?.finally(() => underWay.delete(account.id));
      noteAnswer(account);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      console.debug("[phone] Twilio could not be looked at:", error.message);
      noteAnswer(account, error);
    }
    return (tx) => {
      if (mainAccount(tx)) scheduleNext(tx, "phone.look", EVERY);
    };
  },
};

async function lookThrough(service: Service, account: Account, twilio: Twilio): Promise<void> {
  await giveBackLetGo(account, twilio);
  try {
    await keepAnswering(service, account, { isLookedFor: true });
    await keepLogin(service, account, twilio);
  } catch (error) {
    // The numbers are to be looked at all the same.
    if (!(error instanceof Refusal) || error.code !== "TWILIO_REFUSED") throw error;
    console.warn("[phone] What answers calls could not be renewed:", error.message);
  }
  account.write(answerAnew);
  for (const number of numbersOf(account)) {
    const problem = await problemOf(service, account, twilio, number);
    if (problem !== number.problem) {
      account.write((tx) => update(tx, "twilio_numbers", number.id, { problem }));
    }
  }
}

/** Mends what can be, and answers what can't. */
async function problemOf(
  service: Service,
  account: Account,
  twilio: Twilio,
  { id, phone_number, voice_enabled }: TwilioNumber,
): Promise<string | null> {
  const owned = await findOwned(twilio, phone_number, lineOf(account, phone_number)?.account_sid);
  if (!owned) return "This number is no longer on your Twilio account: nobody reaches you there.";
  account.write((tx) => keepLine(tx, owned));
  const line = lineOf(account, phone_number);
  // The service may have got its public address after the number, or another one.
  if (!line?.former || textsComeHere(account, owned)) {
    await pointHere(service, account, twilio, owned);
  }
  if (!voice_enabled) {
    if (line?.former_voice) await giveCallsBack(account, twilio, line);
    return null;
  }

  const hosted = hostedFor(account);
  const isHere = callsComeHere(line, owned);
  if (isHere && hosted && owned.voice_url === addressOf(twilio, hosted, "/calls")) return null;
  // Its calls never came here, as after a restore. Another computer may answer them still.
  const isFree = !line?.voice_address && !isOfHalvery(owned.voice_url);
  if (!isHere && !isFree) {
    return "Calls to this number are answered elsewhere: somebody has changed that at Twilio, or on another computer. “Reconfigure” has them come here again.";
  }
  try {
    await takeCalls(service, account, id);
    return null;
  } catch (error) {
    if (error instanceof Refusal && ["TWILIO_REFUSED", "CONFLICT"].includes(error.code)) {
      return error.message;
    }
    throw error;
  }
}
