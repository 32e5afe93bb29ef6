/**
 * Waits for long work and calls before the program quits. If the user quits a second time, it doesn't wait any more.
 */
import type { Shell } from "../../shell/shell.ts";
import { runningWork, waitForWork } from "../account/long-work.ts";

let call: { name: string; end: PromiseWithResolvers<void> } | null = null;

/** `name` is the other party, or null after the call. */
export function setCall(name: string | null): void {
  if (name === null) call?.end.resolve();
  call = name === null ? null : { name, end: call?.end ?? Promise.withResolvers() };
}

export const isInCall = (): boolean => call !== null;

let endWait: ((quits: boolean) => void) | undefined;

/** Returns false if the user has opened Halvery again meanwhile. A second call ends the waiting of the first one. */
export async function mayQuit({ notifications }: Pick<Shell, "notifications">): Promise<boolean> {
  if (endWait) {
    endWait(true);
    return false;
  }
  const work = [...runningWork(), ...(call ? [`in a call with ${call.name}`] : [])];
  if (work.length === 0) return true;
  const body = `It is still ${work.join(" and ")}. To stop that, quit once more.`;
  console.log(`Halvery ends in a moment. ${body}`);
  if (notifications.supported) notifications.show({ title: "Halvery ends in a moment", body });
  const { promise, resolve } = Promise.withResolvers<boolean>();
  endWait = resolve;
  Promise.all([waitForWork(), call?.end.promise]).then(() => resolve(true));
  const quits = await promise;
  endWait = undefined;
  return quits;
}

export function cancelQuitting(): void {
  endWait?.(false);
}
