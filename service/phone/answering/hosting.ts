/**
 * Puts the function into the user's Twilio account, with the sounds that it plays and the rules that it goes by, and keeps
 * it up to date there. Nothing is asked of Twilio while nothing has changed.
 */
import { createHash } from "node:crypto";
import { knownPeople, peopleOfToday, whatIsPressing } from "../../frontdesk/people.ts";
import { readFile } from "../../ground/files/store.ts";
import { type JobHandler, schedule } from "../../ground/jobs/jobs.ts";
import type { Twilio } from "../../ground/providers/twilio.ts";
import { callsOf } from "../../ground/providers/twilio-calls.ts";
import {
  addService,
  deploy,
  type HostedFile,
  hostingServices,
  inTurn,
  placeOf,
  removeFile,
  removeService,
  setVariable,
  upload,
  variableNames,
} from "../../ground/providers/twilio-hosting.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, insert } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { isGone, twilioFor, twilioIfAny } from "../connection.ts";
import { holdMusic, soundType } from "../sounds/formats.ts";
import { ANSWER } from "./renewal.ts";
import { clientName, type Rules, rulesFor, soundPath } from "./rules.ts";
import { functionSource } from "./source.ts";

export interface Hosted {
  id: string;
  account_sid: string;
  service_sid: string;
  environment_sid: string;
  domain: string;
  function_version: string | null;
  /** What was uploaded, in short. */
  code: string | null;
  /** JSON: versions by file, with those that only the function reads. */
  sounds: string;
  /** JSON: what was set last, in short, by name. */
  variables: string;
  application_sid: string | null;
  key_sid: string | null;
  key_secret: Uint8Array | null;
  asked_at: string | null;
  /** Where Twilio tells that a call has ended; null while it doesn't. */
  home: string | null;
  created_at: string;
}

const HOLD_MUSIC = "hold";
const PEOPLE = "/people.json";

/** Nothing while no number takes calls. */
export function hostedFor(db: Db): Hosted | undefined {
  return db.get("SELECT * FROM twilio_functions");
}

export const addressOf = (twilio: Twilio, { domain }: Hosted, path: string) =>
  `${twilio.hosted(domain)}${path}`;

/**
 * Makes sure that calls can be answered, and asks the user to connect an account where there is none. What it remembers as
 * being there is only looked for when it is told to: somebody may have tidied up at Twilio.
 */
export async function setUpAnswering(
  service: Service,
  account: Account,
  { isLookedFor = false } = {},
): Promise<Hosted> {
  const twilio = twilioFor(service, account);
  const setUp = async () => {
    const known = hostedFor(account);
    if (known?.account_sid !== twilio.login.accountSid) await findPlace(account, twilio);
    else if (isLookedFor) await forgetMissing(account, twilio, known);
    const rules = rulesFor(service, account);
    await renewFiles(account, twilio, rules, isLookedFor);
    await renewVariables(account, twilio, rules);
    const hosted = hostedFor(account) as Hosted;
    if (!hosted.key_secret) await addLogin(service, account, twilio, hosted);
    return hostedFor(account) as Hosted;
  };
  return inTurn(twilio, () =>
    setUp().catch((error) => {
      if (!isGone(error) || !hostedFor(account)) throw error;
      forgetHosted(account);
      return setUp();
    }),
  );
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

export const forgetHosted = (account: Account) =>
  account.write((tx) => tx.run("DELETE FROM twilio_functions"));

/** For changes of settings, greetings and the like. */
export async function keepAnswering(service: Service, account: Account): Promise<void> {
  const hosted = hostedFor(account);
  const twilio = hosted && twilioIfAny(service, account);
  if (hosted?.account_sid !== twilio?.login.accountSid) return;
  if (twilio) await setUpAnswering(service, account);
}

const OFTEN = 60_000;

/** Asked again every minute: caps, hours and suspensions begin and end without anybody's doing. */
export const answering: JobHandler = {
  async run({ service, account }) {
    await keepAnswering(service, account);
    return (tx) => {
      const isWanted = tx.get("SELECT 1 FROM jobs WHERE kind = ?", ANSWER);
      if (hostedFor(tx) && !isWanted) schedule(tx, { kind: ANSWER, key: "account", dueAt: OFTEN });
    };
  },
};

/** Takes all of it out of the user's Twilio account, or fails. */
export async function removeAnswering(account: Account, twilio: Twilio): Promise<void> {
  const hosted = hostedFor(account);
  if (hosted?.account_sid === twilio.login.accountSid) {
    const { application_sid, key_sid, service_sid } = hosted;
    const calls = callsOf(twilio);
    const removals = [
      removeService(twilio, service_sid),
      application_sid ? calls.removeApplication(application_sid) : undefined,
      key_sid ? calls.removeKey(key_sid) : undefined,
    ];
    const unlessGone = (error: unknown) => {
      if (!isGone(error)) throw error;
    };
    await Promise.all(removals.map((removal) => removal?.catch(unlessGone)));
  }
  forgetHosted(account);
}

/** By which what is there is known to the user, and to other computers with Halvery. */
const NAMED = "halvery-calls-";
export const serviceName = (account: Account) => NAMED + clientName(account).slice(-12);
export const isOfHalvery = (address: string): boolean => address.includes(`//${NAMED}`);
const PLACE = "calls";

/** Its service there is found again where the account has come from another computer. */
async function findPlace(account: Account, twilio: Twilio): Promise<void> {
  const name = serviceName(account);
  const services = await hostingServices(twilio);
  const service_sid =
    services.find(({ unique_name }) => unique_name === name)?.sid ??
    (await addService(twilio, name, "Who answers calls"));
  const { sid: environment_sid, domain_name: domain } = await placeOf(twilio, service_sid, PLACE);
  const { accountSid: account_sid } = twilio.login;
  account.write((tx) => {
    tx.run("DELETE FROM twilio_functions");
    insert(tx, "twilio_functions", { account_sid, service_sid, environment_sid, domain });
  });
}

/** Each change of what she knows deploys the function anew, so those of a quarter of an hour go together. */
function peopleFile(account: Account, there: string[], isLookedFor: boolean): string | undefined {
  const today = peopleOfToday(account);
  const known = today && there.find((name) => name.startsWith(today));
  return known && !isLookedFor ? known : today && today + inShort(whatIsPressing(account));
}

async function renewFiles(
  account: Account,
  twilio: Twilio,
  rules: Rules,
  isLookedFor: boolean,
): Promise<void> {
  const hosted = hostedFor(account) as Hosted;
  const { service_sid: service, environment_sid: place } = hosted;
  const before: Record<string, string> = JSON.parse(hosted.sounds);
  const people = peopleFile(account, Object.keys(before), isLookedFor);
  const wanted: Record<string, () => HostedFile | Promise<HostedFile>> = {
    [HOLD_MUSIC]: () => soundFile("/hold.wav", holdMusic()),
    ...(people && {
      [people]: () => privateFile(PEOPLE, JSON.stringify(knownPeople(account, account.now()))),
    }),
    ...(rules.file !== "{}" && {
      [`rules-${inShort(rules.file)}`]: () => privateFile("/rules.json", rules.file),
    }),
  };
  for (const file of soundFiles(account)) {
    wanted[file] = async () => soundFile(soundPath(file), await readFile(account, file));
  }
  const source = functionSource();
  const code = inShort(source);
  const names = Object.keys(wanted);
  const isSame = hosted.code === code && names.length === Object.keys(before).length;
  if (isSame && names.every((name) => before[name])) return;

  const sounds: Record<string, string> = {};
  for (const [name, file] of Object.entries(wanted)) {
    sounds[name] = before[name] ?? (await upload(twilio, service, await file()));
  }
  const function_version =
    (hosted.code === code && hosted.function_version) ||
    (await upload(twilio, service, {
      kind: "Functions",
      path: "/calls",
      visibility: "protected",
      type: "application/javascript",
      content: source,
    }));
  await deploy(twilio, service, place, {
    AssetVersions: Object.values(sounds),
    FunctionVersions: [function_version],
  });
  account.write((tx) =>
    tx.run(
      "UPDATE twilio_functions SET code = ?, function_version = ?, sounds = ?, updated_at = ?",
      code,
      function_version,
      JSON.stringify(sounds),
      tx.now,
    ),
  );
  if (people) return;
  // Nothing reads it any more. Twilio deletes by itself what has been unused for a week.
  await removeFile(twilio, service, "Assets", PEOPLE).catch((error) =>
    console.debug("[phone] The list of people is still at Twilio:", error.message),
  );
}

/** Greetings, and what is left on voicemails. */
function soundFiles(db: Db): string[] {
  const files = db.all<{ file: string }>(
    `SELECT greeting_file AS file FROM twilio_numbers WHERE greeting_file IS NOT NULL AND deleted_at IS NULL
     UNION SELECT audio_file FROM voicemail_drops WHERE audio_file IS NOT NULL AND deleted_at IS NULL`,
  );
  return files.map(({ file }) => file);
}

const soundFile = (path: string, content: Uint8Array): HostedFile => ({
  kind: "Assets",
  path,
  visibility: "public",
  type: soundType(content),
  content,
});

const privateFile = (path: string, content: string): HostedFile => ({
  kind: "Assets",
  path,
  visibility: "private",
  type: "application/json",
  content,
});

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

/** By which the app signs in for calls, and where they ask what to do. */
async function addLogin(
  { secrets }: Service,
  account: Account,
  twilio: Twilio,
  hosted: Hosted,
): Promise<void> {
  const calls = callsOf(twilio);
  const application = await calls.addApplication(addressOf(twilio, hosted, "/calls"));
  const key = await calls.addKey();
  account.write((tx) =>
    tx.run(
      "UPDATE twilio_functions SET application_sid = ?, key_sid = ?, key_secret = ?, home = NULL",
      application.sid,
      key.sid,
      secrets.seal(key.secret, tx.userId),
    ),
  );
}

/** Whoever tidies up their keys at Twilio would else silence the phone for good. */
export async function keepLogin(service: Service, account: Account, twilio: Twilio): Promise<void> {
  if (!(await isLoginGone(account, twilio))) return;
  await inTurn(twilio, async () => {
    const hosted = hostedFor(account);
    if (!hosted || !(await isLoginGone(account, twilio))) return;
    const calls = callsOf(twilio);
    // One of the two may still be there.
    await Promise.allSettled([
      calls.removeKey(hosted.key_sid ?? ""),
      calls.removeApplication(hosted.application_sid ?? ""),
    ]);
    await addLogin(service, account, twilio, hosted);
  });
}

async function isLoginGone(account: Account, twilio: Twilio): Promise<boolean> {
  const { account_sid, key_sid, application_sid } = hostedFor(account) ?? {};
  if (account_sid !== twilio.login.accountSid || !key_sid || !application_sid) return false;
  return callsOf(twilio)
    .login(key_sid, application_sid)
    .then(() => false, isGone);
}

const inShort = (text: string) => createHash("sha256").update(text).digest("hex").slice(0, 16);
