/** What the function at Twilio goes by, as it follows from the account's settings. */
import type { CallSettings } from "../../../domain/api/phone/calls.ts";
import { receptionistRules } from "../../frontdesk/answering.ts";
import { fallbackPhone } from "../../frontdesk/brief/brief.ts";
import { isSuspended } from "../../sending/suspended.ts";
import type { Service } from "../../service.ts";
import type { Account } from "../../store/account.ts";
import { callSettings } from "../calls/settings.ts";
import { numbersOf } from "../numbers.ts";
import { type AccountRules, type NumberRules, numberVariable } from "./function.ts";

/** The name under which the user's app is called. */
export const clientName = ({ id }: Pick<Account, "id">) => `u${id.replaceAll("-", "")}`;

export const soundPath = (file: string) => `/sounds/${file}`;

/** The sounds are those that lie beside the function already. */
export function variablesFor(
  service: Service,
  account: Account,
  sounds: ReadonlySet<string>,
): Record<string, string> {
  const greetings = account.all<{ phone_number: string; greeting_file: string | null }>(
    "SELECT phone_number, greeting_file FROM twilio_numbers WHERE deleted_at IS NULL",
  );
  const soundOf = new Map(greetings.map((row) => [row.phone_number, row.greeting_file]));
  const rules: Record<string, object | undefined> = {
    ACCOUNT: accountRules(account, callSettings(account)),
    RECEPTIONIST: receptionistRules(service, account),
  };
  for (const number of numbersOf(account)) {
    const sound = soundOf.get(number.phone_number);
    rules[numberVariable(number.phone_number)] = {
      takesCalls: number.voice_enabled === 1,
      receptionist: number.ilvy_answers_inbound === 1,
      ...(number.frontdesk_managed === 1 && { isHers: true, cell: fallbackPhone(account) }),
      greeting: number.voicemail_greeting_text ?? undefined,
      sound: sound && sounds.has(sound) ? soundPath(sound) : undefined,
    } satisfies NumberRules;
  }
  return Object.fromEntries(
    Object.entries(rules).flatMap(([name, value]) => (value ? pieces(name, value) : [])),
  );
}

const accountRules = (account: Account, settings: CallSettings): AccountRules => ({
  client: clientName(account),
  mobile: (settings.call_forwarding_enabled && settings.mobile_fallback_number) || undefined,
  record: settings.call_recording_enabled || undefined,
  suspended: isSuspended(account, "call") || undefined,
});

const MOST_BYTES = 450;

/** As the function puts them together again. */
function pieces(name: string, rules: object): [string, string][] {
  const found = [""];
  for (const sign of JSON.stringify(rules)) {
    if (Buffer.byteLength(found.at(-1) + sign) > MOST_BYTES) found.push("");
    found[found.length - 1] += sign;
  }
  return found.map((piece, n) => [n === 0 ? name : `${name}_${n}`, piece]);
}
