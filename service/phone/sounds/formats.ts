/** Sounds that Twilio can play: MP3 and WAV. */

export interface Sound {
  type: "audio/mpeg" | "audio/wav";
  durationMs: number;
}

/** Reads the type from the content, whatever the file is called. Returns undefined for other files. */
export function readSound(content: Uint8Array): Sound | undefined {
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
  if (bytes.toString("latin1", 0, 4) === "RIFF" && bytes.toString("latin1", 8, 12) === "WAVE") {
    const perSecond = bytes.length > 44 ? bytes.readUInt32LE(28) : 0;
    return perSecond > 0
      ? { type: "audio/wav", durationMs: Math.round(((bytes.length - 44) / perSecond) * 1_000) }
      : undefined;
  }
  const durationMs = lengthOfMp3(bytes);
  return durationMs > 0 ? { type: "audio/mpeg", durationMs } : undefined;
}

export const soundType = (content: Uint8Array): string =>
  readSound(content)?.type ?? "application/octet-stream";

const BITRATES = [
  [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
  [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
] as const;
const RATES = [44_100, 48_000, 32_000];

/** Adds up the frames, because their size may vary. */
function lengthOfMp3(bytes: Buffer): number {
  let position = 0;
  if (bytes.toString("latin1", 0, 3) === "ID3" && bytes.length > 10) {
    // Seven bits of each byte count.
    position = 10 + bytes.subarray(6, 10).reduce((sum, byte) => sum * 128 + (byte & 127), 0);
  }
  let seconds = 0;
  while (position + 4 <= bytes.length) {
    const [first = 0, second = 0, third = 0] = bytes.subarray(position, position + 3);
    const version = (second >> 3) & 3;
    const isFirst = version === 3;
    const bitrate = BITRATES[isFirst ? 1 : 0][third >> 4] ?? 0;
    const rate = (RATES[(third >> 2) & 3] ?? 0) / (isFirst ? 1 : version === 2 ? 2 : 4);
    const isFrame = first === 0xff && second >> 5 === 7 && ((second >> 1) & 3) === 1;
    // Anything after the last frame isn't sound.
    if (!isFrame || !bitrate || !rate) break;
    const samples = isFirst ? 1_152 : 576;
    position += Math.floor((samples / 8) * ((bitrate * 1_000) / rate)) + ((third >> 1) & 1);
    seconds += samples / rate;
  }
  return Math.round(seconds * 1_000);
}

const RATE = 8_000;
/** Four chords of four notes each, in half steps from A. */
const NOTES = [3, 7, 10, 15, 0, 3, 7, 12, -4, 0, 3, 8, -2, 2, 5, 10];

/** Returns soft notes in an endless loop, for people on hold. */
export function holdMusic(): Buffer {
  const noteLength = RATE * 0.9;
  const samples = new Int16Array(NOTES.length * noteLength);
  NOTES.forEach((note, n) => {
    const pitch = (2 * Math.PI * 220 * 2 ** (note / 12)) / RATE;
    // Each note goes on during the next ones, the last one during the first.
    for (let i = 0; i < 3 * noteLength; i++) {
      const loudness = 3_500 * Math.min(1, i / 160) * Math.exp(-i / noteLength);
      const index = (n * noteLength + i) % samples.length;
      samples[index] =
        (samples[index] ?? 0) + loudness * (Math.sin(pitch * i) + Math.sin(2 * pitch * i) / 4);
    }
  });
  return wav(Buffer.from(samples.buffer));
}

function wav(samples: Buffer): Buffer {
  const head = Buffer.alloc(44);
  head.write("RIFF");
  head.writeUInt32LE(36 + samples.length, 4);
  head.write("WAVEfmt ", 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(RATE, 24);
  head.writeUInt32LE(RATE * 2, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write("data", 36);
  head.writeUInt32LE(samples.length, 40);
  return Buffer.concat([head, samples]);
}
