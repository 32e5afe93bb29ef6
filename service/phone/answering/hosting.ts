/**
 * Puts the function into the user's Twilio account, with its sounds and rules, and keeps it up to date. While nothing
 * changes, this sends no requests to Twilio.
 */

import type { JobHandler } from "../../core/jobs/jobs.ts";
import type { Twilio } from "../../core/providers/twilio.ts";
import {
  addService,
  environmentOf,
  hostingServices,
  oneUploadAtATime,
  removeService,
  setVariable,
  variableNames,
} from "../../core/providers/twilio-hosting.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert } from "../../core/store/account.ts";
import { replaceAgent } from "../../frontdesk/agent/setup.ts";
import { receptionistRules } from "../../frontdesk/answering.ts";
import { isGone, isLoginRefused, twilioFor, twilioIfAny } from "../connection.ts";
import { lastCallInBackup } from "../since-backup.ts";
import { updateFiles } from "./files.ts";
import { forgetHosted, type Hosted, hashOf, hostedFor, isUpToDate, serviceName } from "./hosted.ts";
import { addLogin, loginRemovals } from "./login.ts";
import { type Rules, rulesFor } from "./rules.ts";
import { ANSWERING_JOB, scheduleNext } from "./scheduling.ts";

/** Throws if no Twilio account is connected. */
export async function setUpAnswering(service: Service, account: Account): Promise<Hosted> {
  const twilio = twilioFor(service, account);
  return oneUploadAtATime(twilio, () => bringUpToDate(service, account, twilio));
}

/** The accounts for which the last update of the function has failed. */
const failed = new Set<string>();
export const hasFailed = ({ id }: Account): boolean => failed.has(id);

/** With `isThorough`, also checks whether everything still exists at Twilio, because somebody may have deleted it. */
export async function updateAnswering(
  service: Service,
  account: Account,
  { isThorough = false } = {},
): Promise<void> {
  const twilio = hostedFor(account) && twilioIfAny(service, account);
  if (!twilio) return;
  try {
    await oneUploadAtATime(twilio, async () => {
      // The user may have disconnected meanwhile.
      if (hostedFor(account)?.account_sid !== twilio.login.accountSid) return;
      await bringUpToDate(service, account, twilio, isThorough);
    });
    failed.delete(account.id);
  } catch (error) {
    failed.add(account.id);
    throw error;
  }
}

async function bringUpToDate(
  service: Service,
  account: Account,
  twilio: Twilio,
  isThorough = false,
): Promise<Hosted> {
  const updateEverything = async (isLost = false) => {
    const existing = hostedFor(account);
    const isSameAccount = existing?.account_sid === twilio.login.accountSid;
    if (!isSameAccount || isLost)
      await findHosting(account, twilio, isSameAccount ? existing : undefined);
    else if (isThorough) await forgetMissing(account, twilio, existing);
    const rules = rulesFor(service, account);
    await updateFiles(account, twilio, rules, isThorough);
    await updateVariables(account, twilio, rules);
    const hosted = hostedFor(account) as Hosted;
    if (!hosted.key_secret) await addLogin(service, account, twilio, hosted);
    return hostedFor(account) as Hosted;
  };
  return updateEverything().catch((error) => {
    if (!isGone(error) || !hostedFor(account)) throw error;
    return updateEverything(true);
  });
}

/** Forgets what no longer exists at Twilio, so that it is created again. */
async function forgetMissing(
  account: Account,
  twilio: Twilio,
  { service_sid, environment_sid, variables }: Hosted,
): Promise<void> {
  const place = await environmentOf(twilio, service_sid, ENVIRONMENT);
  const existing = await variableNames(twilio, { service: service_sid, place: environment_sid });
  const set = Object.entries(JSON.parse(variables)).filter(([name]) => existing.includes(name));
  account.write((tx) => {
    tx.run("UPDATE twilio_functions SET variables = ?", JSON.stringify(Object.fromEntries(set)));
    if (place.build_sid) return;
    tx.run("UPDATE twilio_functions SET code = NULL, function_version = NULL, sounds = '{}'");
  });
}

const INTERVAL_MS = 60_000;

/** Runs every minute, because spending caps, hours and suspensions begin and end by themselves. */
export const updateAnsweringJob: JobHandler = {
  async run({ service, account }) {
    try {
      await updateAnswering(service, account);
    } catch (error) {
      if (isLoginRefused(error)) await silenceReceptionist(service, account);
      throw error;
    }
    return (tx) => {
      if (hostedFor(tx)) scheduleNext(tx, ANSWERING_JOB, INTERVAL_MS);
    };
  },
};

/**
 * If Twilio refuses the login, the function can't be updated. It would go on handing calls to a receptionist who is
 * switched off or has spent enough.
 */
async function silenceReceptionist(service: Service, account: Account): Promise<void> {
  const hosted = hostedFor(account);
  const set: Record<string, string> = JSON.parse(hosted?.variables ?? "{}");
  const currentRules = receptionistRules(service, account);
  const isTwilioUpToDate = hosted && isUpToDate(hosted, rulesFor(service, account));
  // The function hands over no calls, the receptionist may talk, or the function knows that she may not.
  if (!set.RECEPTIONIST || (currentRules && (!currentRules.offUntil || isTwilioUpToDate))) return;
  if (!(await replaceAgent(service, account))) return;
  // The variable still exists at Twilio. Keep its name, so that a later update deletes it.
  const variables = JSON.stringify({ ...set, RECEPTIONIST: "" });
  account.write((tx) => tx.run("UPDATE twilio_functions SET variables = ?", variables));
}

export const removeAnswering = (account: Account, twilio: Twilio): Promise<void> =>
  oneUploadAtATime(twilio, async () => {
    const hosted = hostedFor(account);
    if (hosted?.account_sid === twilio.login.accountSid) {
      const removals = [
        removeService(twilio, hosted.service_sid),
        ...loginRemovals(twilio, hosted),
      ];
      const ignoreGone = (error: unknown) => {
        if (!isGone(error)) throw error;
      };
      await Promise.all(removals.map((removal) => removal.catch(ignoreGone)));
    }
    forgetHosted(account);
  });

const ENVIRONMENT = "calls";

/**
 * The service exists already if the account comes from another computer. Deletes the former login, and keeps the time
 * since which calls have to be fetched.
 */
async function findHosting(account: Account, twilio: Twilio, former?: Hosted): Promise<void> {
  if (former) await Promise.allSettled(loginRemovals(twilio, former));
  const name = serviceName(account);
  const services = await hostingServices(twilio);
  const service_sid =
    services.find(({ unique_name }) => unique_name === name)?.sid ??
    (await addService(twilio, name, "Who answers calls"));
  const { sid: environment_sid, domain_name: domain } = await environmentOf(
    twilio,
    service_sid,
    ENVIRONMENT,
  );
  const { accountSid: account_sid } = twilio.login;
  account.write((tx) => {
    tx.run("DELETE FROM twilio_functions");
    insert(tx, "twilio_functions", {
      ...{ account_sid, service_sid, environment_sid, domain },
      created_at: former?.created_at ?? lastCallInBackup(tx) ?? tx.now,
      asked_at: former?.asked_at ?? null,
    });
  });
}

async function updateVariables(account: Account, twilio: Twilio, rules: Rules): Promise<void> {
  const hosted = hostedFor(account) as Hosted;
  const place = { service: hosted.service_sid, place: hosted.environment_sid };
  const set: Record<string, string> = JSON.parse(hosted.variables);
  const { variables: wanted } = rules;
  const remember = () =>
    account.write((tx) => tx.run("UPDATE twilio_functions SET variables = ?", JSON.stringify(set)));
  for (const [name, value] of Object.entries(wanted)) {
    if (set[name] === hashOf(value)) continue;
    await setVariable(twilio, place, name, value);
    set[name] = hashOf(value);
    remember();
  }
  for (const name of Object.keys(set).filter((name) => !(name in wanted))) {
    await setVariable(twilio, place, name);
    delete set[name];
    remember();
  }
}
