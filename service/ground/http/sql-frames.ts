/** What a worker and the service tell each other over a pipe: 1 for the last frame or 0, the length, the bytes. */

const HEAD = 5;

export function frame(last: 0 | 1, bytes: Uint8Array): Buffer {
  const head = Buffer.alloc(HEAD);
  head.writeUInt8(last);
  head.writeUInt32LE(bytes.length, 1);
  return Buffer.concat([head, bytes]);
}

/** Hands over the last frame as a whole, and the others in whatever parts they come. */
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
