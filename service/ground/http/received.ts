/**
 * Takes the whole body of a request in, into a file, and answers it as one that can be read at once: who sends without
 * end keeps no process busy that others wait for.
 */
import { randomUUID } from "node:crypto";
import { open, rm } from "node:fs/promises";
import { join } from "node:path";
import { Readable } from "node:stream";
import type { Sizes } from "../store/sizes.ts";

export interface Received {
  bytes: number;
  body: ReadableStream<Uint8Array<ArrayBuffer>>;
}

const LOOK_EVERY = 64 * 1024 ** 2;

export async function received(
  source: ReadableStream<Uint8Array>,
  folder: string,
  sizes: Pick<Sizes, "assertTaken">,
): Promise<Received> {
  const path = join(folder, `passing-${randomUUID()}`);
  const file = await open(path, "wx+", 0o600);
  try {
    // Without a name it goes when it is closed, however that comes about.
    await rm(path);
    let bytes = 0;
    let nextLook = LOOK_EVERY;
    for await (const piece of source) {
      bytes += piece.length;
      if (bytes >= nextLook) {
        sizes.assertTaken(folder, bytes);
        nextLook += LOOK_EVERY;
      }
      await file.writeFile(piece);
    }
    const body = Readable.toWeb(file.createReadStream({ start: 0 })) as Received["body"];
    return { bytes, body };
  } catch (error) {
    await file.close();
    throw error;
  }
}
