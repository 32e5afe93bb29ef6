/**
 * What the phone sounds like. The voice client would fetch its sounds from its maker, and keep a call that comes in waiting
 * until they are there.
 */

const RATE = 8_000;
const ROWS = [697, 770, 852, 941];
const COLUMNS = [1209, 1336, 1477];
const KEYS = ["1", "2", "3", "4", "5", "6", "7", "8", "9", "s", "0", "h"];

/** Addresses by the voice client's names for them; made once for as long as the page lives. */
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

/** A WAV in which the tones sound together, and then nothing does. */
function sound(tones: number[], sounding: number, whole: number): string {
  const length = Math.round(whole * RATE);
  const file = new DataView(new ArrayBuffer(44 + length));
  const write = (at: number, text: string) => {
    for (const [index, letter] of [...text].entries())
      file.setUint8(at + index, letter.charCodeAt(0));
  };
  write(0, "RIFF");
  file.setUint32(4, 36 + length, true);
  write(8, "WAVEfmt ");
  file.setUint32(16, 16, true);
  file.setUint16(20, 1, true);
  file.setUint16(22, 1, true);
  file.setUint32(24, RATE, true);
  file.setUint32(28, RATE, true);
  file.setUint16(32, 1, true);
  file.setUint16(34, 8, true);
  write(36, "data");
  file.setUint32(40, length, true);
  for (let n = 0; n < length; n++) {
    const time = n / RATE;
    // It swells and fades, or it would click.
    const volume = Math.max(0, Math.min(1, time * 100, (sounding - time) * 100));
    const wave = tones.reduce((sum, tone) => sum + Math.sin(2 * Math.PI * tone * time), 0);
    file.setUint8(44 + n, 128 + Math.round((60 * volume * wave) / tones.length));
  }
  return URL.createObjectURL(new Blob([file], { type: "audio/wav" }));
}
