/**
 * Tells whether the computer's clock can be trusted. If it is days ahead for a moment, the messages planned for these days
 * must not be sent. After a jump of more than an hour, the clock counts as right again when a minute has passed. A laptop
 * that wakes up jumps in the same way.
 */
import { HOUR_MS } from "../../../domain/durations.ts";

export function watchClock(now = Date.now, elapsed = () => performance.now()): () => boolean {
  let last = now();
  let trustedFrom = 0;
  /** Call this each second. */
  return () => {
    const time = now();
    if (time - last > JUMP_MS) trustedFrom = elapsed() + DISTRUST_MS;
    // The clock was set back, so the jump before was a mistake.
    if (time < last) trustedFrom = 0;
    last = time;
    return elapsed() >= trustedFrom;
  };
}

const JUMP_MS = HOUR_MS;
const DISTRUST_MS = 60_000;
