/**
 * Answers the user's calls at Twilio, also while no computer of theirs is on. It is put into their account there as it
 * stands here (`source.ts`), so it imports nothing. What it goes by stands in variables beside it (`rules.ts`), which hold
 * for the next call.
 */

/** Those of the whole account, in the variable ACCOUNT. */
export interface AccountRules {
  /** The name under which the app is called. */
  client: string;
  /** Where calls go that the app doesn't take. */
  mobile?: string;
  record?: boolean;
  /** Nobody may be called. */
  suspended?: boolean;
}

/** Those of one number, in the variable N and its digits or under this name in the file /rules.json. All of the user's numbers have one. */
export interface NumberRules {
  takesCalls?: boolean;
  receptionist?: boolean;
  /** It is her own number: the app doesn't ring, but the cell may. */
  isHers?: boolean;
  cell?: string;
  /** What is said before the beep, or the path of a sound. */
  greeting?: string;
  sound?: string;
}

export type AnsweringMode = "ilvy" | "ring_then_ilvy" | "ring_then_voicemail";

/** When the receptionist answers, and how she is reached, in the variable RECEPTIONIST. */
export interface ReceptionistRules extends AnsweringHours {
  url: string;
  key: string;
  agent: string;
  /** What she is told of this account, beside the caller's number. */
  variables?: Record<string, string>;
  /** She takes no calls until then. */
  offUntil?: string;
  /** Whether a caller's number says who they are, also where no carrier vouches for it. */
  trustsNumbers?: boolean;
}

/** By the last ten digits of their numbers, in the file /people.json: names, and what else is known of them. */
export type KnownPeople = Record<string, [name: string, details: string]>;

/** For how many seconds the receptionist may still talk, in the variable TIME_LEFT. */
export interface TimeLeft {
  /** The talks from then on are still to be taken off. */
  since: string;
  /** The day, such as "2027-03-01", for which `today` and `month` were worked out. */
  day: string;
  today: number;
  month: number;
  /** What she may talk on each later day, and in each later month. */
  daily: number;
  monthly: number;
}

export interface AnsweringHours {
  /** What the user chose until a time, or until they choose otherwise. */
  override?: { mode: AnsweringMode; until: string | null } | null;
  /** By weekday from "0", Sunday: ranges such as ["09:00", "17:00"], or ["18:00", "02:00"], in which the user answers first. Else she takes all. */
  hours?: Record<string, [start: string, end: string][]> | null;
  zone: string;
}

export type Variables = Record<string, string | undefined>;
/** What Twilio tells of a call, with what stands in the address. */
export type Told = Record<string, string | undefined>;

const PATH = "/calls";
const RINGS = 30;
const MOBILE_RINGS = 25;
/** Before the receptionist takes the call. */
const RINGS_BEFORE_HER = 25;
const LONGEST_MESSAGE = 180;
export const LONGEST_HOLD = 30 * 60;
/** For somebody whom the agent has called, when she can't talk after all. */
const EXCUSE = "I'm sorry, but I can't go on with this call. Goodbye.";
const DEFAULT_GREETING =
  "Sorry, we couldn't reach the recipient. Please leave a message after the tone.";

/** Answers what Twilio is to do with the call (TwiML). */
export async function answer(variables: Variables, told: Told, now: Date): Promise<string> {
  const account = rulesIn<AccountRules>(variables, "ACCOUNT");
  if (!account) return say("This number isn't set up yet.");
  const number = rulesOf(variables, told.To);
  const ends = told.DialCallStatus === "completed" || told.DialCallStatus === "answered";
  switch (told.step) {
    case "waiting":
      return Number(told.QueueTime) < LONGEST_HOLD ? tag("Play", "/hold.wav") : "<Leave/>";
    case "waited":
      if (told.QueueResult !== "leave") return "<Hangup/>";
      return say("Sorry to have kept you waiting. Please call us again.");
    case "placed":
      return told.DialCallStatus === "busy" ? '<Reject reason="busy"/>' : "<Hangup/>";
    case "transferred":
      return ends ? "<Hangup/>" : say("Nobody can take your call now. Please call again later.");
    case "left":
      return "<Hangup/>";
    case "spoken-for":
      return spokenFor(variables, told);
    case "rung":
      if (ends) return "<Hangup/>";
      if (account.mobile && !account.suspended) {
        return dial(tag("Number", account.mobile), account, "forwarded", MOBILE_RINGS);
      }
      return unanswered(variables, told, number, now);
    case "forwarded":
      return ends ? "<Hangup/>" : unanswered(variables, told, number, now);
  }
  if (told.From === `client:${account.client}`) return placed(variables, told, account);
  if (!number?.takesCalls) return say("This number takes no calls.");
  const receptionist = receptionistFor(variables, number, now);
  const mode = receptionist && modeAt(receptionist, now);
  if (receptionist && mode === "ilvy") {
    const handedOver = await takenBy(receptionist, variables, told, now);
    if (handedOver) return handedOver;
  }
  if (number.isHers) {
    // A cell that has rung already, and forwards what isn't taken, would send the call round and round.
    const rings = number.cell && number.cell !== told.ForwardedFrom && !account.suspended;
    if (!rings) return unanswered(variables, told, number, now);
    return dial(tag("Number", number.cell ?? ""), account, "forwarded", RINGS_BEFORE_HER);
  }
  const app = tag("Client", account.client);
  if (mode !== "ring_then_ilvy") return dial(app, account, "rung", RINGS);
  const mobile = account.mobile && !account.suspended ? tag("Number", account.mobile) : "";
  return dial(app + mobile, account, "forwarded", RINGS_BEFORE_HER);
}

/** By what Twilio has heard: "human", "machine_end_beep", "fax", "unknown", or nothing where they hung up before. */
export const isMachine = (answeredBy = ""): boolean => /^(machine|fax)/.test(answeredBy);

/** The agent calls somebody: a machine gets the user's message, if there is one. */
async function spokenFor(variables: Variables, told: Told): Promise<string> {
  if (isMachine(told.AnsweredBy)) {
    return told.sound ? tag("Play", told.sound) : "<Hangup/>";
  }
  const receptionist = rulesIn<ReceptionistRules>(variables, "RECEPTIONIST");
  const handedOver = receptionist && (await handOver(receptionist, told, "outbound"));
  return handedOver || say(`${told.greeting ?? ""} ${EXCUSE}`.trim());
}

/** A call from the app. */
function placed(variables: Variables, told: Told, account: AccountRules): string {
  const to = told.To || told.to || "";
  if (to.startsWith("hold:")) return `<Dial>${tag("Queue", to.slice(5))}</Dial>`;
  const from = told.from ?? "";
  if (account.suspended) return say("This account can't place calls at the moment.");
  if (!/^\+\d{8,15}$/.test(to)) return say("This is no phone number.");
  if (rulesOf(variables, to)) return say("This is your own number.");
  if (!rulesOf(variables, from)) return say("You can't call from this number.");
  return dial(tag("Number", to), account, "placed", 60, from);
}

async function unanswered(
  variables: Variables,
  told: Told,
  number: NumberRules | undefined,
  now: Date,
): Promise<string> {
  const receptionist = receptionistFor(variables, number, now);
  if (receptionist && modeAt(receptionist, now) !== "ring_then_voicemail") {
    const handedOver = await takenBy(receptionist, variables, told, now);
    if (handedOver) return handedOver;
  }
  const greeting = number?.sound
    ? tag("Play", number.sound)
    : tag("Say", number?.greeting || DEFAULT_GREETING);
  return `${greeting}<Record maxLength="${LONGEST_MESSAGE}" playBeep="true" action="${PATH}?step=left"/>`;
}

export function modeAt({ override, hours, zone }: AnsweringHours, now: Date): AnsweringMode {
  if (override && (!override.until || Date.parse(override.until) > now.getTime())) {
    return override.mode;
  }
  if (!hours) return "ilvy";
  const parts = new Intl.DateTimeFormat("en-US", {
    timeZone: zone,
    weekday: "short",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  }).formatToParts(now);
  const part = (type: string) => parts.find((one) => one.type === type)?.value ?? "";
  const day = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"].indexOf(part("weekday"));
  const time = `${part("hour")}:${part("minute")}`;
  // What ends before it begins ends the next day, as a bar does.
  const isOpen =
    hours[day]?.some(([start, end]) => start <= time && (time < end || end <= start)) ||
    hours[(day + 6) % 7]?.some(([start, end]) => end <= start && time < end);
  return isOpen ? "ring_then_ilvy" : "ilvy";
}

function receptionistFor(variables: Variables, number: NumberRules | undefined, now: Date) {
  if (!number?.receptionist) return undefined;
  const rules = rulesIn<ReceptionistRules>(variables, "RECEPTIONIST");
  const isOff = rules?.offUntil && Date.parse(rules.offUntil) > now.getTime();
  return isOff ? undefined : rules;
}

/** Returns nothing when she can't take the call, which then goes its way without her. */
async function takenBy(
  receptionist: ReceptionistRules,
  variables: Variables,
  told: Told,
  now: Date,
): Promise<string | undefined> {
  const left = rulesIn<TimeLeft>(variables, "TIME_LEFT");
  if (left && (await isUsedUp(left, receptionist, now))) return undefined;
  return handOver(receptionist, told, "inbound");
}

/**
 * The user's computer may be off, and this function keeps nothing from call to call. So it asks ElevenLabs how long she has
 * talked since. Without an answer she takes the call: a customer is waiting.
 */
async function isUsedUp(
  left: TimeLeft,
  { url, key, agent, zone }: ReceptionistRules,
  now: Date,
): Promise<boolean> {
  // Swedes write days as 2027-03-01.
  const calendar = new Intl.DateTimeFormat("sv", { timeZone: zone });
  const today = calendar.format(now);
  const month = today.slice(0, 7);
  let ofToday = left.day === today ? left.today : left.daily;
  let ofMonth = left.day.startsWith(month) ? left.month : left.monthly;
  const query = new URLSearchParams({
    agent_id: agent,
    call_start_after_unix: String(Math.floor(Date.parse(left.since) / 1_000)),
    page_size: "100",
  });
  const signal = AbortSignal.timeout(2_500);
  try {
    for (;;) {
      const address = `${url}/v1/convai/conversations?${query}`;
      const reply = await fetch(address, { headers: { "xi-api-key": key }, signal });
      const { conversations, has_more, next_cursor } = (await reply.json()) as TalksPage;
      for (const { start_time_unix_secs, call_duration_secs } of conversations) {
        const day = calendar.format(new Date(start_time_unix_secs * 1_000));
        if (day === today) ofToday -= call_duration_secs;
        if (day.startsWith(month)) ofMonth -= call_duration_secs;
      }
      if (ofToday <= 0 || ofMonth <= 0) return true;
      if (!has_more || !next_cursor) return false;
      query.set("cursor", next_cursor);
    }
  } catch {
    return false;
  }
}

interface TalksPage {
  conversations: { start_time_unix_secs: number; call_duration_secs: number }[];
  has_more: boolean;
  next_cursor?: string | null;
}

async function handOver(
  receptionist: ReceptionistRules,
  told: Told,
  direction: "inbound" | "outbound",
): Promise<string | undefined> {
  const { url, key, agent, variables } = receptionist;
  try {
    // What a call of hers is about comes along in its address.
    const { greeting, task, person } = { ...variables, ...callerOf(receptionist, told), ...told };
    const reply = await fetch(`${url}/v1/convai/twilio/register-call`, {
      method: "POST",
      headers: { "content-type": "application/json", "xi-api-key": key },
      body: JSON.stringify({
        agent_id: agent,
        from_number: told.From,
        to_number: told.To,
        direction,
        conversation_initiation_client_data: {
          dynamic_variables: {
            greeting,
            task,
            person,
            number: direction === "inbound" ? told.From : told.To,
            call_sid: told.CallSid,
          },
        },
      }),
      signal: AbortSignal.timeout(6_000),
    });
    const instructions = reply.ok ? await reply.text() : "";
    return /<Response>(.*)<\/Response>/s.exec(instructions)?.[1];
  } catch {
    return undefined;
  }
}

/** What Twilio gives functions, for the files that lie beside them. */
declare const Runtime: { getAssets(): Record<string, { open(): string } | undefined> };

function inFile<Content extends object>(path: string): Partial<Content> {
  const file = Runtime.getAssets()[path]?.open();
  return file ? JSON.parse(file) : {};
}

function callerOf(
  { trustsNumbers }: ReceptionistRules,
  { From = "", StirVerstat }: Told,
): Record<string, string> {
  const people = inFile<KnownPeople>("/people.json");
  const [name, details] = people[From.replace(/\D/g, "").slice(-10)] ?? [];
  if (!name) return {};
  const isSure = trustsNumbers || StirVerstat === "TN-Validation-Passed-A";
  return { person: `By their number, this is ${name}.${isSure ? `\n${details}` : ""}` };
}

function dial(
  whom: string,
  { record }: AccountRules,
  next: string,
  seconds: number,
  from?: string,
): string {
  const options = {
    answerOnBridge: "true",
    timeout: String(seconds),
    action: `${PATH}?step=${next}`,
    ...(from && { callerId: from }),
    ...(record && { record: "record-from-answer-dual" }),
  };
  const written = Object.entries(options).map(([name, value]) => ` ${name}="${escaped(value)}"`);
  return `<Dial${written.join("")}>${whom}</Dial>`;
}

const say = (words: string) => `${tag("Say", words)}<Hangup/>`;
const tag = (name: string, content: string) => `<${name}>${escaped(content)}</${name}>`;

function escaped(text: string): string {
  const names: Record<string, string> = { "&": "amp", "<": "lt", ">": "gt", '"': "quot" };
  return text.replace(/[&<>"]/g, (sign) => `&${names[sign]};`);
}

export const numberVariable = (phoneNumber: string) => `N${phoneNumber.replace(/\D/g, "")}`;

/** Variables hold only so much, so those of further numbers stand in a file. */
function rulesOf(variables: Variables, phoneNumber = ""): NumberRules | undefined {
  const name = numberVariable(phoneNumber);
  return rulesIn(variables, name) ?? inFile<Record<string, NumberRules>>("/rules.json")[name];
}

/** Twilio takes 450 bytes a variable, so longer rules go on in NAME_1, NAME_2… */
function rulesIn<Rules extends object>(variables: Variables, name: string): Rules | undefined {
  let text = variables[name] ?? "";
  for (let n = 1; variables[`${name}_${n}`]; n++) text += variables[`${name}_${n}`];
  return text ? JSON.parse(text) : undefined;
}
