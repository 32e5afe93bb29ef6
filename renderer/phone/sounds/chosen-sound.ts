/** Reads an audio file, and converts it if Twilio can't play its format. */
import { readFileAsDataUrl } from "../../ui/media.ts";
import { wavOf } from "./wav.ts";

/** The sample rate of telephones. */
const SAMPLE_RATE = 8_000;
const PLAYABLE = /^audio\/(mpeg|mp3|wav|x-wav|wave)$/;

export interface ChosenSound {
  type: string;
  base64: string;
}

/** Throws an error that can be shown to the user. */
export async function readSound(file: File): Promise<ChosenSound> {
  const sound = PLAYABLE.test(file.type) ? file : await convertToWav(file);
  const [, base64 = ""] = (await readFileAsDataUrl(sound)).split(",");
  return { type: sound.type, base64 };
}

async function convertToWav(file: File): Promise<Blob> {
  try {
    const decoder = new OfflineAudioContext(1, 1, SAMPLE_RATE);
    const sound = await decoder.decodeAudioData(await file.arrayBuffer());
    return wavOf(sound.getChannelData(0), SAMPLE_RATE);
  } catch {
    throw new Error("Use an MP3, M4A, or WAV file.");
  }
}

/** Describes a public sound of the account service for `PlayButton`. It is loaded through the page's own address. */
export const soundAt = (address: string) => ({
  of: address,
  async load() {
    const reply = await fetch(new URL(address).pathname);
    if (!reply.ok) throw new Error("Could not play audio.");
    const mime = reply.headers.get("content-type") ?? undefined;
    return { bytes: new Uint8Array(await reply.arrayBuffer()), mime };
  },
});
