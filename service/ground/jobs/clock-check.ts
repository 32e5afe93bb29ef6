/**
 * Whether the computer's clock can be trusted with what falls due: one that is days ahead for a moment must not send
 * what is planned for all those days. A jump is believed when it has lasted a minute, also that of a laptop that slept.
 */
import { HOUR_MS } from "../../../domain/durations.ts";
export function watchClock(now = Date.now, elapsed = () => performance.now()): () => boolean {
  let last = now();
  let trustedFrom = 0;
  /** To be asked each second. */
  return () => {
    const time = now();
    if (time - last > JUMP) trustedFrom = elapsed() + PATIENCE;
    // Back where it was.
    if (time < last) trustedFrom = 0;
    last = time;
    return elapsed() >= trustedFrom;
  };
}

const JUMP = HOUR_MS;
const PATIENCE = 60_000;
