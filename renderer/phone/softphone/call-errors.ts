/** What went wrong with a call, in words for the user. */
import { cleanErrorMessage } from "../../ui/error-text.ts";

const NO_PERMISSION =
  "Halvery could not use the microphone. Allow desktop apps to use it (Windows Settings → Privacy & security → Microphone) and try again.";
const NO_MICROPHONE =
  "No microphone was found. Plug one in or pick one in your system sound settings, then try again.";
const LOST =
  "The call dropped because the connection to Twilio was lost. Check your internet and try again.";

/** By the code of Twilio's voice client, the browser's name for it, or its words. */
const KNOWN: [codes: number[], name: string, words: RegExp | null, text: string][] = [
  [[31401, 31208], "NotAllowedError", /permission denied|not allowed/i, NO_PERMISSION],
  [[31402], "NotFoundError", /requested device not found|no microphone/i, NO_MICROPHONE],
  [[31486], "", null, "The line is busy."],
  [[31480], "", null, "The person you called is unavailable right now."],
  [[31603], "", null, "The call was declined."],
  [[31005, 31009, 53405], "", null, LOST],
];

export function describeCallError(failure: unknown): string {
  const { code, name, message = "" } = Object(failure);
  const known = KNOWN.find(
    ([codes, called, words]) =>
      codes.includes(Number(code)) || (called && name === called) || words?.test(message),
  );
  return known?.[3] ?? cleanErrorMessage(failure, "The call failed.");
}
