/**
 * Watches all calls to the main process. Counts them as busy, signs out when the session has ended, and shows a notice
 * if messages can't be sent because the email address isn't confirmed.
 */
import { trackBusy } from "../ui/busy.ts";
import { thisSession, whenSessionEnds } from "./this-session.ts";

/** `detail` is true if the service ended the session, and not the user. */
export const SIGN_OUT_EVENT = "halvery:sign-out";
export const SESSION_STARTED_EVENT = "halvery:session-started";
export const VERIFY_TO_SEND_EVENT = "halvery:verify-to-send";

const SESSION_ENDED = ["No active session", "Session invalid or expired", "Not signed in"];
const UNCONFIRMED = "Confirm your email address to send";

/** Returns the same tree with all functions watched. */
export function wrapApiTree<T extends object>(tree: T): T {
  const watched = Object.entries(tree).map(([name, entry]) => {
    if (typeof entry === "function") return [name, wrapApiFunction(entry)];
    return [name, typeof entry === "object" && entry !== null ? wrapApiTree(entry) : entry];
  });
  return Object.fromEntries(watched);
}

type Call = (...args: unknown[]) => unknown;

function wrapApiFunction(call: Call): Call {
  return (...args) => {
    const isSameSession = thisSession();
    const fail = (failure: unknown): never => {
      if (isSameSession()) routeApiFailure(failure);
      throw failure;
    };
    const keep = (value: unknown) => {
      // The data belongs to the former user, so it must not be shown or stored.
      if (!isSameSession()) throw new Error("You have signed out.");
      return value;
    };
    try {
      const reply = call(...args);
      return reply instanceof Promise ? trackBusy(reply).then(keep, fail) : reply;
    } catch (failure) {
      return fail(failure);
    }
  };
}

export function routeApiFailure(failure: unknown): void {
  const text = String((failure as Error | null)?.message ?? failure);
  if (SESSION_ENDED.some((words) => text.includes(words))) signalSignOut();
  else if (text.includes(UNCONFIRMED)) window.dispatchEvent(new Event(VERIFY_TO_SEND_EVENT));
}

let isSignalled = false;
const reset = () => {
  isSignalled = false;
};
// The first-run wizard has a session too, but `SESSION_STARTED_EVENT` follows only at its end.
whenSessionEnds(reset);

/** Sends the event once, because several calls fail when a session ends. */
function signalSignOut(): void {
  if (isSignalled) return;
  isSignalled = true;
  window.addEventListener(SESSION_STARTED_EVENT, reset, { once: true });
  setTimeout(() => window.dispatchEvent(new CustomEvent(SIGN_OUT_EVENT, { detail: true })), 0);
}
