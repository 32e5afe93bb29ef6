/**
 * Restores the former addresses of the user's numbers, and deletes what Halvery has created at Twilio. Fails while
 * Twilio can't be reached, because the receptionist would go on answering at the user's cost. If Twilio refuses the
 * saved login, only the user can do this, at Twilio.
 */
import { formatPhone } from "../../domain/phone.ts";
import type { AccountCleanup } from "../core/area.ts";
import { unschedule } from "../core/jobs/jobs.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { elevenLabsCleanup, replaceAgent } from "../frontdesk/agent/setup.ts";
import { fetchTexts } from "../texts/receiving.ts";
import { forgetHosted, hostedFor, serviceName } from "./answering/hosted.ts";
import { removeAnswering } from "./answering/hosting.ts";
import { fetchCalls } from "./calls/fetch-calls.ts";
import { isLoginRefused, mainAccount, twilioFor } from "./connection.ts";
import { type Line, restoreAddresses } from "./lines.ts";
import { disconnectNumbers, numbersOf, syncSoon } from "./numbers.ts";
import { waitForSync } from "./sync-twilio.ts";

const RETRY_MS = 15 * 60_000;

/** Returns what the user has to delete at Twilio by hand, or null. */
export async function disconnect(service: Service, account: Account): Promise<string | null> {
  // Otherwise texts and calls that have just come in would be lost.
  await Promise.allSettled([fetchTexts(service, account), fetchCalls(service, account)]);
  let remainingSteps: string | null;
  try {
    remainingSteps = await cleanUpTwilio(service, account);
  } catch (error) {
    account.write((tx) => syncSoon(tx));
    throw error;
  }
  account.write((tx) => {
    tx.run("DELETE FROM twilio_accounts");
    for (const kind of ["texts.ask", "phone.look"]) unschedule(tx, kind, "account");
  });
  await disconnectNumbers(service, account, numbersOf(account));
  return remainingSteps;
}

/** Does the same, but keeps the login and the numbers. */
export async function cleanUpTwilio(service: Service, account: Account): Promise<string | null> {
  if (!mainAccount(account)) return null;
  // Postpones the next comparison, because it would create things there again. If the program ends halfway, it repairs
  // them.
  account.write((tx) => syncSoon(tx, RETRY_MS));
  await waitForSync(account);
  const lines = account.all<Line>("SELECT * FROM twilio_lines");
  let remainingSteps: string | null = null;
  try {
    const twilio = twilioFor(service, account);
    for (const line of lines) await restoreAddresses(account, twilio, line);
    await removeAnswering(account, twilio);
  } catch (error) {
    if (!isLoginRefused(error)) throw explainUnreachable(error);
    remainingSteps = leftoverSteps(account, lines);
    // The function at Twilio goes on handing calls to the agent that it knows.
    const isSilent = !hostedFor(account) || (await replaceAgent(service, account));
    if (!isSilent) remainingSteps = `${remainingSteps} ${elevenLabsCleanup.byHand(account)}`;
    forgetHosted(account);
  }
  account.write((tx) => tx.run("DELETE FROM twilio_lines"));
  return remainingSteps;
}

function explainUnreachable(error: unknown): unknown {
  const isOpen =
    error instanceof Refusal && ["TWILIO_UNREACHABLE", "MAYBE_SENT"].includes(error.code);
  if (!isOpen) return error;
  return refuse(
    "TWILIO_UNREACHABLE",
    "Twilio can't be reached, and until then your calls would go on being answered there. Check your connection and disconnect again.",
  );
}

export const twilioCleanup: AccountCleanup = {
  run: cleanUpTwilio,
  needs: ["twilio_accounts", "twilio_functions", "twilio_lines"],
  byHand: (account) => manualSteps(account, account.all<Line>("SELECT * FROM twilio_lines")) ?? "",
};

function leftoverSteps(account: Account, lines: Line[]): string | null {
  const steps = manualSteps(account, lines);
  return steps && `Twilio refuses the saved login, so only you can tidy up there. ${steps}`;
}

function manualSteps(account: Account, lines: Line[]): string | null {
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
