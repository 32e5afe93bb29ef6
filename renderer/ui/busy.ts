/** How many calls the window is waiting for; the brand mark pulses by it. */

let count = 0;
const listeners = new Set<() => void>();

export const busyCount = () => count;

/** Calls the listener after every change; the answer ends that. */
export function onBusyChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Counts one wait, until the function it answers is called for the first time. */
export function acquireBusy(): () => void {
  change(1);
  let held = true;
  return () => {
    if (held) change(-1);
    held = false;
  };
}

/** Counts the wait for a promise, and passes on its outcome. */
export async function trackBusy<T>(work: Promise<T>): Promise<T> {
  const release = acquireBusy();
  try {
    return await work;
  } finally {
    release();
  }
}

function change(by: number): void {
  count += by;
  for (const listener of listeners) listener();
}
