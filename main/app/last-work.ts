/** Quitting lets long work finish first. Who quits once more stops it, and is told at the next start. */
import type { Shell } from "../../shell/shell.ts";
import { workFinished, workUnderWay } from "../account/long-work.ts";

let settle: ((quits: boolean) => void) | undefined;

/** Answers once the program may end, or false when it goes on: Halvery was opened again meanwhile. */
export async function mayQuit({ notifications }: Pick<Shell, "notifications">): Promise<boolean> {
  if (settle) {
    settle(true);
    return false;
  }
  const work = workUnderWay();
  if (work.length === 0) return true;
  const body = `It is still ${work.join(" and ")}. To stop that, quit once more.`;
  console.log(`Halvery ends in a moment. ${body}`);
  if (notifications.supported) notifications.show({ title: "Halvery ends in a moment", body });
  const { promise, resolve } = Promise.withResolvers<boolean>();
  settle = resolve;
  workFinished().then(() => resolve(true));
  const quits = await promise;
  settle = undefined;
  return quits;
}

export function callOffQuitting(): void {
  settle?.(false);
}
