/**
 * Encodes what the page and the main process send each other. A frame holds JSON and, behind it, the bytes that the
 * JSON refers to. JSON turns undefined list elements into null, so `absent` lists them: an argument of null clears a
 * field.
 *
 *   4 bytes: length of the JSON · JSON {body, absent?, bytes?} · bytes
 */

type Path = (string | number)[];
interface Envelope {
  body: unknown;
  absent?: Path[];
  bytes?: [path: Path, length: number][];
}

const encoder = new TextEncoder();
const decoder = new TextDecoder();

export function encodeFrame(body: unknown): Uint8Array<ArrayBuffer> {
  const absent: Path[] = [];
  const chunks: [Path, Uint8Array][] = [];
  const plain = toPlainValue(body, [], absent, chunks);
  const envelope: Envelope = { body: plain };
  if (absent.length > 0) envelope.absent = absent;
  if (chunks.length > 0) envelope.bytes = chunks.map(([path, chunk]) => [path, chunk.length]);
  const json = encoder.encode(JSON.stringify(envelope));
  return joinFrame([json, ...chunks.map(([, chunk]) => chunk)], json.length);
}

export function decodeFrame(frame: Uint8Array): unknown {
  const length = new DataView(frame.buffer, frame.byteOffset, 4).getUint32(0, true);
  const envelope = JSON.parse(decoder.decode(frame.subarray(4, 4 + length))) as Envelope;
  for (const path of envelope.absent ?? []) setAt(envelope, path, undefined);
  let offset = 4 + length;
  for (const [path, size] of envelope.bytes ?? []) {
    setAt(envelope, path, frame.slice(offset, offset + size));
    offset += size;
  }
  return envelope.body;
}

/** Returns the value without bytes, and adds these to `chunks`, and the paths of undefined elements to `absent`. */
function toPlainValue(
  value: unknown,
  path: Path,
  absent: Path[],
  chunks: [Path, Uint8Array][],
): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (value instanceof Uint8Array || value instanceof ArrayBuffer) {
    chunks.push([path, value instanceof ArrayBuffer ? new Uint8Array(value) : value]);
    return null;
  }
  // Replies hold thousands of rows with only texts and numbers, so return these without a copy.
  const isLeaf = (item: unknown) => typeof item !== "object" || item === null;
  if (Array.isArray(value)) {
    return value.map((item, i) => {
      if (item === undefined) absent.push([...path, i]);
      return isLeaf(item) ? item : toPlainValue(item, [...path, i], absent, chunks);
    });
  }
  if (Object.getPrototypeOf(value) !== Object.prototype) return value;
  const items = Object.entries(value);
  if (items.every(([, item]) => isLeaf(item))) return value;
  return Object.fromEntries(
    items.map(([key, item]) => [key, toPlainValue(item, [...path, key], absent, chunks)]),
  );
}

function setAt(envelope: Envelope, path: Path, value: unknown): void {
  let owner = envelope as unknown as Record<string | number, unknown>;
  let key: string | number = "body";
  for (const step of path) {
    owner = owner[key] as Record<string | number, unknown>;
    key = step;
  }
  owner[key] = value;
}

function joinFrame(parts: Uint8Array[], jsonLength: number): Uint8Array<ArrayBuffer> {
  const frame = new Uint8Array(4 + parts.reduce((sum, part) => sum + part.length, 0));
  new DataView(frame.buffer).setUint32(0, jsonLength, true);
  let offset = 4;
  for (const part of parts) {
    frame.set(part, offset);
    offset += part.length;
  }
  return frame;
}
