/**
 * Answers calls at Twilio, also while the user's computer is off. `source.ts` uploads this file as it is, so it must
 * not import anything. Its rules are in variables (`rules.ts`), which apply from the next call on.
 */

/** The rules of the whole account, in the variable ACCOUNT. */
export interface AccountRules {
  /** The app's name at Twilio. */
  client: string;
  /** The number that rings if the app doesn't take the call. */
  mobile?: string;
  record?: boolean;
  /** The account may call nobody. */
  suspended?: boolean;
}

/**
 * The rules of one number, in a variable such as N14165550100, or under that name in the file /rules.json. Each of the
 * user's numbers has them.
 */
export interface NumberRules {
  takesCalls?: boolean;
  receptionist?: boolean;
  /** The number belongs to the receptionist. The app doesn't ring, but the cell phone may. */
  isHers?: boolean;
  cell?: string;
  /** The text before the beep. A recorded greeting has its path in `sound`. */
  greeting?: string;
  sound?: string;
}

export type AnsweringMode = "ilvy" | "ring_then_ilvy" | "ring_then_voicemail";

/** When the receptionist answers, and how she is reached, in the variable RECEPTIONIST. */
export interface ReceptionistRules extends AnsweringHours {
  url: string;
  key: string;
  agent: string;
  /** What the receptionist knows of this account, besides the caller's number. */
  variables?: Record<string, string>;
  /** The receptionist takes no calls until then. */
  offUntil?: string;
  /** Trusts a caller's number even if no carrier has verified it. */
  trustsNumbers?: boolean;
}

/** Names and details of people by the last ten digits of their numbers, in the file /people.json. */
export type KnownPeople = Record<string, [name: string, details: string]>;

/** How many seconds the receptionist may still talk, in the variable TIME_LEFT. */
export interface TimeLeft {
  /** Conversations since then are not subtracted yet. */
  since: string;
  /** The day for which `today` and `month` were calculated, such as "2027-03-01". */
  day: string;
  today: number;
  month: number;
  /** The seconds for each later day, and for each later month. */
  daily: number;
  monthly: number;
}

export interface AnsweringHours {
  /** The mode that the user has chosen until a time, or until the next choice. */
  override?: { mode: AnsweringMode; until: string | null } | null;
  /**
   * The hours in which the user answers first, by weekday from "0" (Sunday), such as ["09:00", "17:00"] or ["18:00",
   * "02:00"]. At other times, or without hours, the receptionist takes all calls.
   */
  hours?: Record<string, [start: string, end: string][]> | null;
  zone: string;
}

export type Variables = Record<string, string | undefined>;
/** What Twilio sends about a call, with the query of the address. */
export type CallEvent = Record<string, string | undefined>;

const PATH = "/calls";
const RING_SECONDS = 30;
const MOBILE_RING_SECONDS = 25;
const RING_SECONDS_BEFORE_RECEPTIONIST = 25;
const MAX_MESSAGE_SECONDS = 180;
export const MAX_HOLD_SECONDS = 30 * 60;
/** Said to people whom the receptionist has called, if she can't talk after all. */
const EXCUSE = "I'm sorry, but I can't go on with this call. Goodbye.";
const DEFAULT_GREETING =
  "Sorry, we couldn't reach the recipient. Please leave a message after the tone.";

/** Returns instructions for Twilio (TwiML). */
export async function answer(variables: Variables, event: CallEvent, now: Date): Promise<string> {
  const account = rulesIn<AccountRules>(variables, "ACCOUNT");
  if (!account) return say("This number isn't set up yet.");
  const number = rulesOf(variables, event.To);
  const ends = event.DialCallStatus === "completed" || event.DialCallStatus === "answered";
  switch (event.step) {
    case "waiting":
      return Number(event.QueueTime) < MAX_HOLD_SECONDS ? tag("Play", "/hold.wav") : "<Leave/>";
    case "waited":
      if (event.QueueResult !== "leave") return "<Hangup/>";
      return say("Sorry to have kept you waiting. Please call us again.");
    case "placed":
      return event.DialCallStatus === "busy" ? '<Reject reason="busy"/>' : "<Hangup/>";
    case "transferred":
      return ends ? "<Hangup/>" : say("Nobody can take your call now. Please call again later.");
    case "left":
      return "<Hangup/>";
    case "spoken-for":
      return answerForReceptionist(variables, event);
    case "rung":
      if (ends) return "<Hangup/>";
      if (account.mobile && !account.suspended) {
        return dial(tag("Number", account.mobile), account, "forwarded", MOBILE_RING_SECONDS);
      }
      return unanswered(variables, event, number, now);
    case "forwarded":
      return ends ? "<Hangup/>" : unanswered(variables, event, number, now);
  }
  if (event.From === `client:${account.client}`) return callFromApp(variables, event, account);
  if (!number?.takesCalls) return say("This number takes no calls.");
  const receptionist = receptionistFor(variables, number, now);
  const mode = receptionist && modeAt(receptionist, now);
  if (receptionist && mode === "ilvy") {
    const handedOver = await tryReceptionist(receptionist, variables, event, now);
    if (handedOver) return handedOver;
  }
  if (number.isHers) {
    // A cell phone that forwards its calls to this number must not ring again, or the call would never end.
    const rings = number.cell && number.cell !== event.ForwardedFrom && !account.suspended;
    if (!rings) return unanswered(variables, event, number, now);
    return dial(
      tag("Number", number.cell ?? ""),
      account,
      "forwarded",
      RING_SECONDS_BEFORE_RECEPTIONIST,
    );
  }
  const app = tag("Client", account.client);
  if (mode !== "ring_then_ilvy") return dial(app, account, "rung", RING_SECONDS);
  const mobile = account.mobile && !account.suspended ? tag("Number", account.mobile) : "";
  return dial(app + mobile, account, "forwarded", RING_SECONDS_BEFORE_RECEPTIONIST);
}

/**
 * Takes what Twilio has heard: "human", "machine_end_beep", "fax", "unknown", or nothing if the person hung up before.
 */
export const isMachine = (answeredBy = ""): boolean => /^(machine|fax)/.test(answeredBy);

/** Called when somebody picks up a call by the receptionist. A machine gets the user's message, if there is one. */
async function answerForReceptionist(variables: Variables, event: CallEvent): Promise<string> {
  if (isMachine(event.AnsweredBy)) {
    return event.sound ? tag("Play", event.sound) : "<Hangup/>";
  }
  const receptionist = rulesIn<ReceptionistRules>(variables, "RECEPTIONIST");
  const handedOver = receptionist && (await handOver(receptionist, event, "outbound"));
  return handedOver || say(`${event.greeting ?? ""} ${EXCUSE}`.trim());
}

function callFromApp(variables: Variables, event: CallEvent, account: AccountRules): string {
  const to = event.To || event.to || "";
  if (to.startsWith("hold:")) return `<Dial>${tag("Queue", to.slice(5))}</Dial>`;
  const from = event.from ?? "";
  if (account.suspended) return say("This account can't place calls at the moment.");
  if (!/^\+\d{8,15}$/.test(to)) return say("This is no phone number.");
  if (rulesOf(variables, to)) return say("This is your own number.");
  if (!rulesOf(variables, from)) return say("You can't call from this number.");
  return dial(tag("Number", to), account, "placed", 60, from);
}

async function unanswered(
  variables: Variables,
  event: CallEvent,
  number: NumberRules | undefined,
  now: Date,
): Promise<string> {
  const receptionist = receptionistFor(variables, number, now);
  if (receptionist && modeAt(receptionist, now) !== "ring_then_voicemail") {
    const handedOver = await tryReceptionist(receptionist, variables, event, now);
    if (handedOver) return handedOver;
  }
  const greeting = number?.sound
    ? tag("Play", number.sound)
    : tag("Say", number?.greeting || DEFAULT_GREETING);
  return `${greeting}<Record maxLength="${MAX_MESSAGE_SECONDS}" playBeep="true" action="${PATH}?step=left"/>`;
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
  const textOf = (type: string) => parts.find((part) => part.type === type)?.value ?? "";
  const day = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"].indexOf(textOf("weekday"));
  const time = `${textOf("hour")}:${textOf("minute")}`;
  // Hours that end before they begin end on the next day, as those of a bar do.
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

/** Returns undefined if the receptionist can't take the call, which then continues without her. */
async function tryReceptionist(
  receptionist: ReceptionistRules,
  variables: Variables,
  event: CallEvent,
  now: Date,
): Promise<string | undefined> {
  const timeLeft = rulesIn<TimeLeft>(variables, "TIME_LEFT");
  if (timeLeft && (await isTimeUsedUp(timeLeft, receptionist, now))) return undefined;
  return handOver(receptionist, event, "inbound");
}

/**
 * The user's computer may be off, and this function can't store anything. So it asks ElevenLabs how long the
 * receptionist has talked. If that fails she takes the call, because a customer is waiting.
 */
async function isTimeUsedUp(
  left: TimeLeft,
  { url, key, agent, zone }: ReceptionistRules,
  now: Date,
): Promise<boolean> {
  // The Swedish date format is 2027-03-01.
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
      const { conversations, has_more, next_cursor } = (await reply.json()) as ConversationsPage;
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

interface ConversationsPage {
  conversations: { start_time_unix_secs: number; call_duration_secs: number }[];
  has_more: boolean;
  next_cursor?: string | null;
}

async function handOver(
  receptionist: ReceptionistRules,
  event: CallEvent,
  direction: "inbound" | "outbound",
): Promise<string | undefined> {
  const { url, key, agent, variables } = receptionist;
  try {
    // If she calls somebody, the address contains what the call is about.
    const { greeting, task, person } = { ...variables, ...callerOf(receptionist, event), ...event };
    const reply = await fetch(`${url}/v1/convai/twilio/register-call`, {
      method: "POST",
      headers: { "content-type": "application/json", "xi-api-key": key },
      body: JSON.stringify({
        agent_id: agent,
        from_number: event.From,
        to_number: event.To,
        direction,
        conversation_initiation_client_data: {
          dynamic_variables: {
            greeting,
            task,
            person,
            number: direction === "inbound" ? event.From : event.To,
            call_sid: event.CallSid,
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

/** Twilio gives this to functions, for reading their files. */
declare const Runtime: { getAssets(): Record<string, { open(): string } | undefined> };

function readAsset<Content extends object>(path: string): Partial<Content> {
  const file = Runtime.getAssets()[path]?.open();
  return file ? JSON.parse(file) : {};
}

function callerOf(
  { trustsNumbers }: ReceptionistRules,
  { From = "", StirVerstat }: CallEvent,
): Record<string, string> {
  const people = readAsset<KnownPeople>("/people.json");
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

/** Variables have a limited size, so the rules of further numbers are in a file. */
function rulesOf(variables: Variables, phoneNumber = ""): NumberRules | undefined {
  const name = numberVariable(phoneNumber);
  return rulesIn(variables, name) ?? readAsset<Record<string, NumberRules>>("/rules.json")[name];
}

/** Twilio takes 450 bytes a variable, so longer rules go on in NAME_1, NAME_2… */
function rulesIn<Rules extends object>(variables: Variables, name: string): Rules | undefined {
  let text = variables[name] ?? "";
  for (let n = 1; variables[`${name}_${n}`]; n++) text += variables[`${name}_${n}`];
  return text ? JSON.parse(text) : undefined;
}
