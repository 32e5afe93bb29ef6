/**
 * The format of messages between the service and an SQL worker: one byte (1 for the last frame, otherwise 0), the
 * length, and the content.
 */

const HEAD = 5;

export function frame(last: 0 | 1, bytes: Uint8Array): Buffer {
  const head = Buffer.alloc(HEAD);
  head.writeUInt8(last);
  head.writeUInt32LE(bytes.length, 1);
  return Buffer.concat([head, bytes]);
}

/** Calls `take` with the complete last frame, and with the other frames in parts as they arrive. */
export function frameReader(
  take: (isLast: boolean, part: Buffer) => void,
): (chunk: Buffer) => void {
  let kept: Buffer = Buffer.alloc(0);
  let missing = 0;
  return (chunk) => {
    let rest = kept.length > 0 ? Buffer.concat([kept, chunk]) : chunk;
    while (rest.length > 0) {
      if (missing === 0) {
        if (rest.length < HEAD) break;
        const length = rest.readUInt32LE(1);
        if (rest.readUInt8() === 1) {
          if (rest.length < HEAD + length) break;
          take(true, rest.subarray(HEAD, HEAD + length));
          rest = rest.subarray(HEAD + length);
          continue;
        }
        missing = length;
        rest = rest.subarray(HEAD);
      }
      const part = rest.subarray(0, missing);
      missing -= part.length;
      if (part.length > 0) take(false, part);
      rest = rest.subarray(part.length);
    }
    kept = rest;
  };
}
