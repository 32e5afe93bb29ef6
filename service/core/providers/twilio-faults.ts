/** Turns Twilio's error numbers into messages and error codes. */
import { z } from "zod";
import type { RefusalCode } from "../../../domain/errors.ts";
import { type Refusal, refuse } from "../refusal.ts";

/** Why a text didn't arrive. Twilio sends only a number. */
export const DELIVERY_FAULTS: Readonly<Record<string, string>> = {
  30003: "The phone is switched off or out of reach.",
  30004: "The phone or its carrier blocks texts from this number.",
  30005: "This number is not in use.",
  30006: "This number can't get texts: it is a landline, or its carrier isn't reached.",
  30007: "The carrier took this text for spam.",
  30008: "The carrier didn't say why.",
  30032: "The toll-free number isn't verified yet. Verify it in your Twilio account.",
  30034: "US carriers want the number registered (A2P 10DLC). Register it in your Twilio account.",
};

type Words = [RefusalCode, string];
const TOO_FAST: Words = ["RATE_LIMITED", "Twilio asks for a pause. Try again in a minute."];
const NOT_ACTIVE: Words = [
  "INSUFFICIENT_CREDIT",
  "Your Twilio account isn't active. Check its balance at Twilio.",
];

const REFUSED: Readonly<Record<number, Words>> = {
  10001: NOT_ACTIVE,
  20005: NOT_ACTIVE,
  20404: ["TWILIO_REFUSED", "This is no longer on your Twilio account."],
  20429: TOO_FAST,
  21211: ["TWILIO_REFUSED", "This is not a phone number that Twilio can reach."],
  21215: [
    "INTERNATIONAL_NOT_SUPPORTED",
    "Your Twilio account may not call this country. Allow it at Twilio under Voice, Geo permissions.",
  ],
  21219: [
    "TWILIO_REFUSED",
    "A Twilio trial account can only call numbers that you verified at Twilio.",
  ],
  21220: ["CONFLICT", "This call is over."],
  21408: [
    "INTERNATIONAL_NOT_SUPPORTED",
    "Your Twilio account may not text this country. Allow it at Twilio under Messaging, Geo permissions.",
  ],
  21608: [
    "TWILIO_REFUSED",
    "A Twilio trial account can only text numbers that you verified at Twilio.",
  ],
  21610: ["CONTACT_OPTED_OUT", "This person replied STOP and can't be texted."],
  21614: ["TWILIO_REFUSED", "This number can't get texts."],
};

const fault = z
  .object({ code: z.number().catch(0), message: z.string().catch("") })
  .catch({ code: 0, message: "" });

export function refusalOf(status: number, reply: unknown): Refusal {
  const { code, message } = fault.parse(reply);
  const known = REFUSED[code];
  if (known) return refuse(known[0], known[1], { twilio_code: code });
  if (status === 401 || code === 20003) {
    return refuse(
      "TWILIO_LOGIN_REFUSED",
      "Twilio doesn't accept this Account SID and Auth Token. Copy both again from the Twilio Console.",
    );
  }
  if (status === 429) return refuse(...TOO_FAST);
  // Some messages only name a path, which doesn't help the user.
  const words = /\/\d{4}-\d\d-\d\d\/|\/v\d\//.test(message) ? "" : message;
  return refuse("TWILIO_REFUSED", words || `Twilio refused this (${status}).`, {
    twilio_code: code,
  });
}
