/**
 * Takes a whole stream in as fast as it comes, into a file, and answers it as one that can be read as slowly as anybody
 * likes: who sends or fetches without end keeps no process busy that others wait for.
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

/** The same for a stream that is handed on before all of it is there. */
export function coming(content: Promise<Bytes>): Bytes {
  const { readable, writable } = new TransformStream<Uint8Array<ArrayBuffer>>();
  content.then(
    (stream) => stream.pipeTo(writable).catch(() => {}),
    (error) => writable.abort(error),
  );
  return readable;
}
