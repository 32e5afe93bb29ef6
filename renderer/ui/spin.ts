/** The brand mark's first spin: its angle and its blur at each moment. */

export const INTRO_SPIN = { durationSec: 9, turns: 20, peak: 0.61, ramp: 2.2, blurPx: 2.25 };

const STEPS = 1200;
const { durationSec, turns, peak, ramp, blurPx } = INTRO_SPIN;

/** The speeds rise from 0 until `peak`, and fall back to 0. */
const speeds = Array.from({ length: STEPS + 1 }, (_, step) => {
  const x = step / STEPS;
  return x ** (2 * ramp * peak) * (1 - x) ** (2 * ramp * (1 - peak));
});
const distances = speeds.reduce<number[]>((sums, speed, step) => {
  const before = speeds[step - 1];
  sums.push(before === undefined ? 0 : (sums[step - 1] as number) + (before + speed) / 2);
  return sums;
}, []);
const totalDistance = distances.at(-1) as number;
const topSpeed = Math.max(...speeds);

export interface SpinFrame {
  /** Degrees since the start. */
  angle: number;
  blur: number;
  turnsPerSecond: number;
}

export function spinAt(share: number): SpinFrame {
  const speed = sample(speeds, share);
  const blur = blurPx * (speed / topSpeed) ** 3;
  return {
    angle: (sample(distances, share) / totalDistance) * turns * 360,
    blur: blur <= 0.05 ? 0 : blur,
    turnsPerSecond: (speed * turns * STEPS) / durationSec / totalDistance,
  };
}

function sample(table: readonly number[], share: number): number {
  const at = Math.min(Math.max(share, 0), 1) * STEPS;
  const step = Math.floor(at);
  const here = table[step] as number;
  return here + ((table[step + 1] ?? here) - here) * (at - step);
}
