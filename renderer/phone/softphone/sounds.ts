/**
 * What the phone sounds like. The voice client would fetch its sounds from its maker, and keep a call that comes in waiting
 * until they are there.
 */
import { wavOf } from "../sounds/wav.ts";

const RATE = 8_000;
const ROWS = [697, 770, 852, 941];
const COLUMNS = [1209, 1336, 1477];
const KEYS = ["1", "2", "3", "4", "5", "6", "7", "8", "9", "s", "0", "h"];

/** Addresses by the voice client's names for them. */
export function phoneSounds(): Record<string, string> {
  const keys = KEYS.map((key, at) => [
    `dtmf${key}`,
    sound([ROWS[Math.floor(at / 3)] ?? 0, COLUMNS[at % 3] ?? 0], 0.12, 0.15),
  ]);
  return {
    ...Object.fromEntries(keys),
    incoming: sound([440, 480], 2, 5),
    outgoing: sound([440], 0.08, 0.1),
    disconnect: sound([330], 0.15, 0.2),
  };
}

/** The tones together, and then nothing until the whole time is over. */
function sound(tones: number[], sounding: number, whole: number): string {
  const samples = Float32Array.from({ length: whole * RATE }, (_, n) => {
    const time = n / RATE;
    // It swells and fades, or it would click.
    const volume = Math.max(0, Math.min(1, time * 100, (sounding - time) * 100));
    const wave = tones.reduce((sum, tone) => sum + Math.sin(2 * Math.PI * tone * time), 0);
    return (0.4 * volume * wave) / tones.length;
  });
  return URL.createObjectURL(wavOf(samples, RATE));
}
