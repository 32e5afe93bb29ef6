/** Counts the calls that the window is waiting for. The brand mark pulses while there are any. */

let count = 0;
const listeners = new Set<() => void>();

export const busyCount = () => count;

/** Returns a function that removes the listener. */
export function onBusyChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Returns a function that ends this wait. */
export function acquireBusy(): () => void {
  change(1);
  let held = true;
  return () => {
    if (held) change(-1);
    held = false;
  };
}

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
