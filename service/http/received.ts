/**
 * Takes the whole body of a request in, into a file, and answers it as one that can be read at once: who sends without
 * end keeps no process busy that others wait for.
 */
import { randomUUID } from "node:crypto";
import { open, rm } from "node:fs/promises";
import { join } from "node:path";
import { Readable } from "node:stream";
import { refuse } from "../refusal.ts";

type Bytes = ReadableStream<Uint8Array<ArrayBuffer>>;

const GIGABYTE = 1024 ** 3;
const LARGEST = 10 * GIGABYTE;

export async function received(source: ReadableStream<Uint8Array>, folder: string): Promise<Bytes> {
  const path = join(folder, `passing-${randomUUID()}`);
  const file = await open(path, "wx+", 0o600);
  try {
    // Without a name it goes when it is closed, however that comes about.
    await rm(path);
    let size = 0;
    for await (const piece of source) {
      size += piece.length;
      if (size > LARGEST) {
        throw refuse("BODY_TOO_LARGE", `This is larger than ${LARGEST / GIGABYTE} GB.`);
      }
      await file.writeFile(piece);
    }
    return Readable.toWeb(file.createReadStream({ start: 0 })) as Bytes;
  } catch (error) {
    await file.close();
    throw error;
  }
}
