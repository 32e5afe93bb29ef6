/** Makes the rules for the function at Twilio from the account's settings. */
import type { CallSettings } from "../../../domain/api/phone/calls.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { receptionistRules } from "../../frontdesk/answering.ts";
import { fallbackPhone } from "../../frontdesk/brief/brief.ts";
import { timeLeft } from "../../frontdesk/calls/spending.ts";
import { isSuspended } from "../../sending/suspended.ts";
import { callSettings } from "../calls/settings.ts";
import { numbersOf } from "../numbers.ts";
import { type AccountRules, type NumberRules, numberVariable } from "./function.ts";

/** The app's name at Twilio. */
export const clientName = ({ id }: Pick<Account, "id">) => `u${id.replaceAll("-", "")}`;

export const soundPath = (file: string) => `/sounds/${file}`;

export interface Rules {
  /** Changes of variables apply at once. */
  variables: Record<string, string>;
  /**
   * JSON with the rules of numbers that don't fit into variables, by the same names. It is deployed with the sounds.
   */
  file: string;
}

export function rulesFor(service: Service, account: Account): Rules {
  const greetings = account.all<{ phone_number: string; greeting_file: string | null }>(
    "SELECT phone_number, greeting_file FROM twilio_numbers WHERE deleted_at IS NULL",
  );
  const soundOf = new Map(greetings.map((row) => [row.phone_number, row.greeting_file]));
  const receptionist = receptionistRules(service, account);
  const variables = {
    ...splitRules("ACCOUNT", accountRules(account, callSettings(account))),
    ...(receptionist && {
      ...splitRules("RECEPTIONIST", receptionist),
      // Has its own variable, because it changes with each call.
      ...splitRules("TIME_LEFT", timeLeft(account, account.now())),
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
    const more = splitRules(name, rules);
    if (sizeOf({ ...variables, ...more }) > MAX_TOTAL_BYTES) inFile[name] = rules;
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

const MAX_BYTES = 450;
/** Twilio runs no function with more than 3 KB of variables, and adds some itself. */
const MAX_TOTAL_BYTES = 2_300;

const sizeOf = (variables: object) => Buffer.byteLength(JSON.stringify(variables));

/** Splits rules into variables of the allowed size. The function joins them again. */
function splitRules(name: string, rules: object): Record<string, string> {
  const parts = [""];
  for (const sign of JSON.stringify(rules)) {
    if (Buffer.byteLength(parts.at(-1) + sign) > MAX_BYTES) parts.push("");
    parts[parts.length - 1] += sign;
  }
  return Object.fromEntries(parts.map((piece, n) => [n === 0 ? name : `${name}_${n}`, piece]));
}
