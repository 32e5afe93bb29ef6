/**
 * Leaving the user's Twilio account: its numbers go where they went before, and what was put there is taken away. While
 * Twilio can't be reached nobody leaves, since the receptionist would go on answering, at the user's cost and with nobody to
 * stop her. Where it refuses the saved login, only the user can tidy up there.
 */
import { formatPhone } from "../../domain/phone.ts";
import { leavingElevenLabs, replaceAgent } from "../frontdesk/agent/keeping.ts";
import type { Leave } from "../ground/area.ts";
import { unschedule } from "../ground/jobs/jobs.ts";
import { Refusal, refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import type { Account } from "../ground/store/account.ts";
import { fetchTexts } from "../texts/receiving.ts";
import { forgetHosted, hostedFor, serviceName } from "./answering/hosted.ts";
import { removeAnswering } from "./answering/hosting.ts";
import { askForCalls } from "./calls/asking.ts";
import { isLoginRefused, mainAccount, twilioFor } from "./connection.ts";
import { giveBack, type Line } from "./lines.ts";
import { lookUnderWay } from "./looking.ts";
import { letGo, lookAgain, numbersOf } from "./numbers.ts";

const LATER = 15 * 60_000;

/** Answers what the user has to delete at Twilio by hand; null where nothing is left. */
export async function disconnect(service: Service, account: Account): Promise<string | null> {
  // What has just come in would else never be heard of.
  await Promise.allSettled([fetchTexts(service, account), askForCalls(service, account)]);
  let left: string | null;
  try {
    left = await clearAway(service, account);
  } catch (error) {
    account.write((tx) => lookAgain(tx));
    throw error;
  }
  account.write((tx) => {
    tx.run("DELETE FROM twilio_accounts");
    for (const kind of ["texts.ask", "phone.look"]) unschedule(tx, kind, "account");
  });
  await letGo(service, account, numbersOf(account));
  return left;
}

/** The same without letting go of the login and the numbers. */
export async function clearAway(service: Service, account: Account): Promise<string | null> {
  if (!mainAccount(account)) return null;
  // A look would put things there again. Should the program end halfway, the next one mends that.
  account.write((tx) => lookAgain(tx, LATER));
  await lookUnderWay(account);
  const lines = account.all<Line>("SELECT * FROM twilio_lines");
  let left: string | null = null;
  try {
    const twilio = twilioFor(service, account);
    for (const line of lines) await giveBack(account, twilio, line);
    await removeAnswering(account, twilio);
  } catch (error) {
    if (!isLoginRefused(error)) throw unreached(error);
    left = leftThere(account, lines);
    // The function there has calls answered by the agent that it knows.
    const isSilent = !hostedFor(account) || (await replaceAgent(service, account));
    if (!isSilent) left = `${left} ${leavingElevenLabs.byHand(account)}`;
    forgetHosted(account);
  }
  account.write((tx) => tx.run("DELETE FROM twilio_lines"));
  return left;
}

function unreached(error: unknown): unknown {
  const isOpen =
    error instanceof Refusal && ["TWILIO_UNREACHABLE", "MAYBE_SENT"].includes(error.code);
  if (!isOpen) return error;
  return refuse(
    "TWILIO_UNREACHABLE",
    "Twilio can't be reached, and until then your calls would go on being answered there. Check your connection and disconnect again.",
  );
}

export const leavingTwilio: Leave = {
  run: clearAway,
  needs: ["twilio_accounts", "twilio_functions", "twilio_lines"],
  byHand: (account) => stepsThere(account, account.all<Line>("SELECT * FROM twilio_lines")) ?? "",
};

function leftThere(account: Account, lines: Line[]): string | null {
  const steps = stepsThere(account, lines);
  return steps && `Twilio refuses the saved login, so only you can tidy up there. ${steps}`;
}

function stepsThere(account: Account, lines: Line[]): string | null {
  const numbers = lines
    .filter(({ former, former_voice }) => former ?? former_voice)
    .map(({ phone_number }) => formatPhone(phone_number));
  const steps = [
    hostedFor(account) &&
      `delete the service “${serviceName(account)}” under Functions and Assets, and the API key and the TwiML app “Halvery calls”`,
    numbers.length > 0 && `set where calls and texts to ${numbers.join(", ")} go`,
  ].filter(Boolean);
  if (steps.length === 0) return null;
  return `In the Twilio Console, ${steps.join("; then ")}.`;
}
