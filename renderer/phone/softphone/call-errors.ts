import { cleanErrorMessage } from "../../ui/error-text.ts";

const NO_PERMISSION =
  "Halvery could not use the microphone. Allow desktop apps to use it (Windows Settings → Privacy & security → Microphone) and try again.";
const NO_MICROPHONE =
  "No microphone was found. Plug one in or pick one in your system sound settings, then try again.";
const LOST =
  "The call dropped because the connection to Twilio was lost. Check your internet and try again.";

/** An error is recognised by Twilio's code, the browser's name for it, or its message. */
const ERRORS: [codes: number[], name: string, message: RegExp | null, text: string][] = [
  [[31401, 31208], "NotAllowedError", /permission denied|not allowed/i, NO_PERMISSION],
  [[31402], "NotFoundError", /requested device not found|no microphone/i, NO_MICROPHONE],
  [[31486], "", null, "The line is busy."],
  [[31480], "", null, "The person you called is unavailable right now."],
  [[31603], "", null, "The call was declined."],
  [[31005, 31009, 53405], "", null, LOST],
];

export function describeCallError(failure: unknown): string {
  const { code, name, message = "" } = Object(failure);
  const entry = ERRORS.find(
    ([codes, errorName, pattern]) =>
      codes.includes(Number(code)) || (errorName && name === errorName) || pattern?.test(message),
  );
  return entry?.[3] ?? cleanErrorMessage(failure, "The call failed.");
}
