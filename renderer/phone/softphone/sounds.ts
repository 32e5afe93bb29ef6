/**
 * Creates the phone's sounds. Without them, the voice client would download its own, and an incoming call would wait
 * for that.
 */
import { wavOf } from "../sounds/wav.ts";

const SAMPLE_RATE = 8_000;
const ROWS = [697, 770, 852, 941];
const COLUMNS = [1209, 1336, 1477];
const KEYS = ["1", "2", "3", "4", "5", "6", "7", "8", "9", "s", "0", "h"];

/** Returns addresses by the names that the voice client uses. */
export function phoneSounds(): Record<string, string> {
  const keys = KEYS.map((key, i) => [
    `dtmf${key}`,
    sound([ROWS[Math.floor(i / 3)] ?? 0, COLUMNS[i % 3] ?? 0], 0.12, 0.15),
  ]);
  return {
    ...Object.fromEntries(keys),
    incoming: sound([440, 480], 2, 5),
    outgoing: sound([440], 0.08, 0.1),
    disconnect: sound([330], 0.15, 0.2),
  };
}

/** Plays all tones at once, followed by silence. Both times are in seconds. */
function sound(tones: number[], toneTime: number, totalTime: number): string {
  const samples = Float32Array.from({ length: totalTime * SAMPLE_RATE }, (_, n) => {
    const time = n / SAMPLE_RATE;
    // Fade in and out to avoid clicks.
    const volume = Math.max(0, Math.min(1, time * 100, (toneTime - time) * 100));
    const wave = tones.reduce((sum, tone) => sum + Math.sin(2 * Math.PI * tone * time), 0);
    return (0.4 * volume * wave) / tones.length;
  });
  return URL.createObjectURL(wavOf(samples, SAMPLE_RATE));
}
