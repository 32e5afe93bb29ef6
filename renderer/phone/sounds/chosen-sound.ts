/** A sound from the user's disk, as Twilio can play it. */
import { readFileAsDataUrl } from "../../ui/media.ts";
import { wavOf } from "./wav.ts";

/** As telephones have it. */
const RATE = 8_000;
const PLAYABLE = /^audio\/(mpeg|mp3|wav|x-wav|wave)$/;

export interface ChosenSound {
  type: string;
  base64: string;
}

/** Fails in words for the user. */
export async function readSound(file: File): Promise<ChosenSound> {
  const sound = PLAYABLE.test(file.type) ? file : await asWav(file);
  const [, base64 = ""] = (await readFileAsDataUrl(sound)).split(",");
  return { type: sound.type, base64 };
}

async function asWav(file: File): Promise<Blob> {
  try {
    const decoder = new OfflineAudioContext(1, 1, RATE);
    const sound = await decoder.decodeAudioData(await file.arrayBuffer());
    return wavOf(sound.getChannelData(0), RATE);
  } catch {
    throw new Error("Use an MP3, M4A, or WAV file.");
  }
}

/** One that the account service plays to anybody, by way of the page's own address. */
export const soundAt = (address: string) => ({
  of: address,
  async load() {
    const reply = await fetch(new URL(address).pathname);
    if (!reply.ok) throw new Error("Could not play audio.");
    const mime = reply.headers.get("content-type") ?? undefined;
    return { bytes: new Uint8Array(await reply.arrayBuffer()), mime };
  },
});
