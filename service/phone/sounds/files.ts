/** Sounds in requests and replies. */
import type { z } from "zod";
import { fileContent } from "../../core/files/content.ts";
import { readFile } from "../../core/files/store.ts";
import type { Account } from "../../core/store/account.ts";
import { readSound, soundType } from "./formats.ts";

/** A field of a request with a sound that Twilio can play. */
export const soundField = (maxBytes: number): z.ZodType<Buffer> =>
  fileContent(maxBytes).refine(readSound, "can't be played to callers: use an MP3 or WAV file");

export async function soundReply(account: Account, file: string): Promise<Response> {
  const sound = await readFile(account, file);
  return new Response(new Uint8Array(sound), {
    headers: { "content-type": soundType(sound), "x-content-type-options": "nosniff" },
  });
}
