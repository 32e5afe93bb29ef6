/** What the phone has to know of the receptionist: how calls are handed over to her, and which she took. */
import type { ReceptionistRules } from "../phone/answering/function.ts";
import type { ElevenLabs } from "../providers/elevenlabs.ts";
import type { Service } from "../service.ts";
import type { Account } from "../store/account.ts";

/**
 * Nothing while there is none. Asked every minute, and at once after `answerAnew(tx)` (`phone/answering/hosting.ts`), it
 * goes to the function in the user's Twilio account, which answers the calls.
 */
export function receptionistRules(
  _service: Service,
  _account: Account,
): ReceptionistRules | undefined {
  return undefined;
}

/** Whether she spoke with this caller. Asked of each call that nobody else took, before it counts as missed. */
export async function tookCall(
  _service: Service,
  _account: Account,
  _callSid: string,
): Promise<boolean> {
  return false;
}

/** The user's ElevenLabs account, which speaks greetings and writes recordings down; nothing while none is connected. */
export function connectedElevenLabs(_service: Service, _account: Account): ElevenLabs | undefined {
  return undefined;
}
