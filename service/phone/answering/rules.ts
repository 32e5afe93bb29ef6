/** What the function at Twilio goes by, as it follows from the account's settings. */
import type { CallSettings } from "../../../domain/api/phone/calls.ts";
import { receptionistRules } from "../../frontdesk/answering.ts";
import { fallbackPhone } from "../../frontdesk/brief/brief.ts";
import { timeLeft } from "../../frontdesk/calls/spending.ts";
import type { Service } from "../../ground/service.ts";
import type { Account } from "../../ground/store/account.ts";
import { isSuspended } from "../../sending/suspended.ts";
import { callSettings } from "../calls/settings.ts";
import { numbersOf } from "../numbers.ts";
import { type AccountRules, type NumberRules, numberVariable } from "./function.ts";

/** The name under which the user's app is called. */
export const clientName = ({ id }: Pick<Account, "id">) => `u${id.replaceAll("-", "")}`;

export const soundPath = (file: string) => `/sounds/${file}`;

export interface Rules {
  /** They hold at once. */
  variables: Record<string, string>;
  /** JSON: by the same names, what is too much for the variables. It is deployed with the sounds. */
  file: string;
}

export function rulesFor(service: Service, account: Account): Rules {
  const greetings = account.all<{ phone_number: string; greeting_file: string | null }>(
    "SELECT phone_number, greeting_file FROM twilio_numbers WHERE deleted_at IS NULL",
  );
  const soundOf = new Map(greetings.map((row) => [row.phone_number, row.greeting_file]));
  const receptionist = receptionistRules(service, account);
  const variables = {
    ...pieces("ACCOUNT", accountRules(account, callSettings(account))),
    ...(receptionist && {
      ...pieces("RECEPTIONIST", receptionist),
      // Apart from the others, since it changes with each call.
      ...pieces("TIME_LEFT", timeLeft(account, account.now())),
    }),
  };
  const inFile: Record<string, NumberRules> = {};
  for (const number of numbersOf(account)) {
    const sound = soundOf.get(number.phone_number);
    const name = numberVariable(number.phone_number);
    const rules: NumberRules = {
      takesCalls: number.voice_enabled === 1,
      receptionist: number.ilvy_answers_inbound === 1,
      ...(number.frontdesk_managed === 1 && { isHers: true, cell: fallbackPhone(account) }),
      greeting: number.voicemail_greeting_text ?? undefined,
      sound: sound ? soundPath(sound) : undefined,
    };
    const more = pieces(name, rules);
    if (sizeOf({ ...variables, ...more }) > MOST_IN_ALL) inFile[name] = rules;
    else Object.assign(variables, more);
  }
  return { variables, file: JSON.stringify(inFile) };
}

const accountRules = (account: Account, settings: CallSettings): AccountRules => ({
  client: clientName(account),
  mobile: (settings.call_forwarding_enabled && settings.mobile_fallback_number) || undefined,
  record: settings.call_recording_enabled || undefined,
  suspended: isSuspended(account, "call") || undefined,
});

const MOST_BYTES = 450;
/** With what it adds itself, Twilio runs no function that has more than 3 KB of them. */
const MOST_IN_ALL = 2_300;

const sizeOf = (variables: object) => Buffer.byteLength(JSON.stringify(variables));

/** As the function puts them together again. */
function pieces(name: string, rules: object): Record<string, string> {
  const found = [""];
  for (const sign of JSON.stringify(rules)) {
    if (Buffer.byteLength(found.at(-1) + sign) > MOST_BYTES) found.push("");
    found[found.length - 1] += sign;
  }
  return Object.fromEntries(found.map((piece, n) => [n === 0 ? name : `${name}_${n}`, piece]));
}
