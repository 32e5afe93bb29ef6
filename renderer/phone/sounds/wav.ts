/** Creates a WAV file with one channel. The samples are between -1 and 1. */
export function wavOf(samples: Float32Array, rate: number): Blob {
  const size = 2 * samples.length;
  const file = new DataView(new ArrayBuffer(44 + size));
  const write = (offset: number, text: string) => {
    for (const [index, letter] of [...text].entries()) {
      file.setUint8(offset + index, letter.charCodeAt(0));
    }
  };
  write(0, "RIFF");
  file.setUint32(4, 36 + size, true);
  write(8, "WAVEfmt ");
  file.setUint32(16, 16, true);
  file.setUint16(20, 1, true);
  file.setUint16(22, 1, true);
  file.setUint32(24, rate, true);
  file.setUint32(28, 2 * rate, true);
  file.setUint16(32, 2, true);
  file.setUint16(34, 16, true);
  write(36, "data");
  file.setUint32(40, size, true);
  samples.forEach((sample, i) => {
    file.setInt16(44 + 2 * i, 32_767 * Math.max(-1, Math.min(1, sample)), true);
  });
  return new Blob([file], { type: "audio/wav" });
}
