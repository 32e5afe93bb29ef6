/** Quitting lets long work and calls finish first. Who quits once more stops them. */
import type { Shell } from "../../shell/shell.ts";
import { workFinished, workUnderWay } from "../account/long-work.ts";

let call: { name: string; end: PromiseWithResolvers<void> } | null = null;

/** With whom the user speaks; null once they don't. */
export function noteCall(name: string | null): void {
  if (name === null) call?.end.resolve();
  call = name === null ? null : { name, end: call?.end ?? Promise.withResolvers() };
}

export const isInCall = (): boolean => call !== null;

let settle: ((quits: boolean) => void) | undefined;

/** Answers once the program may end, or false when it goes on: Halvery was opened again meanwhile. */
export async function mayQuit({ notifications }: Pick<Shell, "notifications">): Promise<boolean> {
  if (settle) {
    settle(true);
    return false;
  }
  const work = [...workUnderWay(), ...(call ? [`in a call with ${call.name}`] : [])];
  if (work.length === 0) return true;
  const body = `It is still ${work.join(" and ")}. To stop that, quit once more.`;
  console.log(`Halvery ends in a moment. ${body}`);
  if (notifications.supported) notifications.show({ title: "Halvery ends in a moment", body });
  const { promise, resolve } = Promise.withResolvers<boolean>();
  settle = resolve;
  Promise.all([workFinished(), call?.end.promise]).then(() => resolve(true));
  const quits = await promise;
  settle = undefined;
  return quits;
}

export function callOffQuitting(): void {
  settle?.(false);
}
