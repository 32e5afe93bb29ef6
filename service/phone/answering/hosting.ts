/**
 * Puts the function into the user's Twilio account, with the sounds that it plays and the rules that it goes by, and keeps
 * it up to date there. Nothing is asked of Twilio while nothing has changed.
 */
import { replaceAgent } from "../../frontdesk/agent/keeping.ts";
import { receptionistRules } from "../../frontdesk/answering.ts";
import type { JobHandler } from "../../ground/jobs/jobs.ts";
import type { Twilio } from "../../ground/providers/twilio.ts";
import {
  addService,
  hostingServices,
  inTurn,
  placeOf,
  removeService,
  setVariable,
  variableNames,
} from "../../ground/providers/twilio-hosting.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, insert } from "../../ground/store/account.ts";
import { isGone, isLoginRefused, twilioFor, twilioIfAny } from "../connection.ts";
import { renewFiles } from "./files.ts";
import {
  forgetHosted,
  type Hosted,
  hostedFor,
  inShort,
  isUpToDate,
  serviceName,
} from "./hosted.ts";
import { addLogin, loginRemovals } from "./login.ts";
import { ANSWER, scheduleNext } from "./renewal.ts";
import { type Rules, rulesFor } from "./rules.ts";

/** Makes sure that calls can be answered, and asks the user to connect an account where there is none. */
export async function setUpAnswering(service: Service, account: Account): Promise<Hosted> {
  const twilio = twilioFor(service, account);
  return inTurn(twilio, () => bringUpToDate(service, account, twilio));
}

/** The accounts for which the last try to bring the function up to date has failed. */
const failed = new Set<string>();
export const hasFailed = ({ id }: Account): boolean => failed.has(id);

/**
 * The same for what is there, after changes of settings, greetings and the like. What it remembers as being there is only
 * looked for when it is told to: somebody may have tidied up at Twilio.
 */
export async function keepAnswering(
  service: Service,
  account: Account,
  { isLookedFor = false } = {},
): Promise<void> {
  const twilio = hostedFor(account) && twilioIfAny(service, account);
  if (!twilio) return;
  try {
    await inTurn(twilio, async () => {
      // The user may have disconnected meanwhile.
      if (hostedFor(account)?.account_sid !== twilio.login.accountSid) return;
      await bringUpToDate(service, account, twilio, isLookedFor);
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
  isLookedFor = false,
): Promise<Hosted> {
  const bring = async (isLost = false) => {
    const known = hostedFor(account);
    const isHere = known?.account_sid === twilio.login.accountSid;
    if (!isHere || isLost) await findPlace(account, twilio, isHere ? known : undefined);
    else if (isLookedFor) await forgetMissing(account, twilio, known);
    const rules = rulesFor(service, account);
    await renewFiles(account, twilio, rules, isLookedFor);
    await renewVariables(account, twilio, rules);
    const hosted = hostedFor(account) as Hosted;
    if (!hosted.key_secret) await addLogin(service, account, twilio, hosted);
    return hostedFor(account) as Hosted;
  };
  return bring().catch((error) => {
    if (!isGone(error) || !hostedFor(account)) throw error;
    return bring(true);
  });
}

/** What isn't there any more is to be put there again. */
async function forgetMissing(
  account: Account,
  twilio: Twilio,
  { service_sid, environment_sid, variables }: Hosted,
): Promise<void> {
  const place = await placeOf(twilio, service_sid, PLACE);
  const there = await variableNames(twilio, { service: service_sid, place: environment_sid });
  const set = Object.entries(JSON.parse(variables)).filter(([name]) => there.includes(name));
  account.write((tx) => {
    tx.run("UPDATE twilio_functions SET variables = ?", JSON.stringify(Object.fromEntries(set)));
    if (place.build_sid) return;
    tx.run("UPDATE twilio_functions SET code = NULL, function_version = NULL, sounds = '{}'");
  });
}

const OFTEN = 60_000;

/** Asked again every minute: caps, hours and suspensions begin and end without anybody's doing. */
export const answering: JobHandler = {
  async run({ service, account }) {
    try {
      await keepAnswering(service, account);
    } catch (error) {
      if (isLoginRefused(error)) await silenceReceptionist(service, account);
      throw error;
    }
    return (tx) => {
      if (hostedFor(tx)) scheduleNext(tx, ANSWER, OFTEN);
    };
  },
};

/**
 * Once she is switched off, or has spent enough. The function can't be told, and would go on handing calls to her at the
 * user's cost.
 */
async function silenceReceptionist(service: Service, account: Account): Promise<void> {
  const hosted = hostedFor(account);
  const set: Record<string, string> = JSON.parse(hosted?.variables ?? "{}");
  const hers = receptionistRules(service, account);
  const knowsIt = hosted && isUpToDate(hosted, rulesFor(service, account));
  if (!set.RECEPTIONIST || (hers && (!hers.offUntil || knowsIt))) return;
  if (!(await replaceAgent(service, account))) return;
  // What lies there is still to be taken away.
  const variables = JSON.stringify({ ...set, RECEPTIONIST: "" });
  account.write((tx) => tx.run("UPDATE twilio_functions SET variables = ?", variables));
}

/** Takes all of it out of the user's Twilio account, or fails. */
export const removeAnswering = (account: Account, twilio: Twilio): Promise<void> =>
  inTurn(twilio, async () => {
    const hosted = hostedFor(account);
    if (hosted?.account_sid === twilio.login.accountSid) {
      const removals = [
        removeService(twilio, hosted.service_sid),
        ...loginRemovals(twilio, hosted),
      ];
      const unlessGone = (error: unknown) => {
        if (!isGone(error)) throw error;
      };
      await Promise.all(removals.map((removal) => removal.catch(unlessGone)));
    }
    forgetHosted(account);
  });

const PLACE = "calls";

/**
 * Its service there is found again where the account has come from another computer. Of what was there before only the login
 * can be left; calls that came meanwhile are still to be asked for.
 */
async function findPlace(account: Account, twilio: Twilio, former?: Hosted): Promise<void> {
  if (former) await Promise.allSettled(loginRemovals(twilio, former));
  const name = serviceName(account);
  const services = await hostingServices(twilio);
  const service_sid =
    services.find(({ unique_name }) => unique_name === name)?.sid ??
    (await addService(twilio, name, "Who answers calls"));
  const { sid: environment_sid, domain_name: domain } = await placeOf(twilio, service_sid, PLACE);
  const { accountSid: account_sid } = twilio.login;
  account.write((tx) => {
    tx.run("DELETE FROM twilio_functions");
    insert(tx, "twilio_functions", {
      ...{ account_sid, service_sid, environment_sid, domain },
      ...(former && { created_at: former.created_at, asked_at: former.asked_at }),
    });
  });
}

async function renewVariables(account: Account, twilio: Twilio, rules: Rules): Promise<void> {
  const hosted = hostedFor(account) as Hosted;
  const place = { service: hosted.service_sid, place: hosted.environment_sid };
  const set: Record<string, string> = JSON.parse(hosted.variables);
  const { variables: wanted } = rules;
  const remember = () =>
    account.write((tx) => tx.run("UPDATE twilio_functions SET variables = ?", JSON.stringify(set)));
  for (const [name, value] of Object.entries(wanted)) {
    if (set[name] === inShort(value)) continue;
    await setVariable(twilio, place, name, value);
    set[name] = inShort(value);
    remember();
  }
  for (const name of Object.keys(set).filter((name) => !(name in wanted))) {
    await setVariable(twilio, place, name);
    delete set[name];
    remember();
  }
}
