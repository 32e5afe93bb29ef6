/**
 * Watches the calls of the page to the main process: each counts as busy while it runs, a session that ended
 * signs out, and a refusal to send from an unconfirmed address shows the notice about it.
 */
import { trackBusy } from "../ui/busy.ts";
import { thisSession, whenSessionEnds } from "./this-session.ts";

/** Its `detail` is true when the service has ended the session, and not its user. */
export const SIGN_OUT_EVENT = "halvery:sign-out";
export const SESSION_STARTED_EVENT = "halvery:session-started";
export const VERIFY_TO_SEND_EVENT = "halvery:verify-to-send";

const SESSION_ENDED = ["No active session", "Session invalid or expired", "Not signed in"];
const UNCONFIRMED = "Confirm your email address to send";

/** The same tree with every function watched. */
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
    const current = thisSession();
    const fail = (failure: unknown): never => {
      if (current()) routeApiFailure(failure);
      throw failure;
    };
    const keep = (value: unknown) => {
      // Nobody may store or show what belonged to the former user.
      if (!current()) throw new Error("You have signed out.");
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

let signalled = false;
const listenAgain = () => {
  signalled = false;
};
// The first run has a session too, but starts the app only at its end.
whenSessionEnds(listenAgain);

/** Several calls fail together when a session ends; one of them is enough. */
function signalSignOut(): void {
  if (signalled) return;
  signalled = true;
  window.addEventListener(SESSION_STARTED_EVENT, listenAgain, { once: true });
  setTimeout(() => window.dispatchEvent(new CustomEvent(SIGN_OUT_EVENT, { detail: true })), 0);
}
