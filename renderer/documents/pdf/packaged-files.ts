/**
 * Files that a PDF may need but doesn't contain: standard fonts, character maps for Asian languages, and decoders for
 * scanned pictures.
 */
const addresses = Object.entries(
  import.meta.glob<string>(
    [
      "../../../node_modules/pdfjs-dist/cmaps/*.bcmap",
      "../../../node_modules/pdfjs-dist/standard_fonts/*.{pfb,ttf}",
      "../../../node_modules/pdfjs-dist/wasm/*.wasm",
    ],
    { query: "?url", import: "default", eager: true },
  ),
);
const byName = new Map(addresses.map(([path, address]) => [path.split("/").at(-1), address]));

/** pdf.js calls this with `new` for each document. */
export function packagedFiles() {
  return {
    async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
      const address = byName.get(filename);
      const response = address ? await fetch(address) : null;
      if (!response?.ok) throw new Error(`${filename} is missing.`);
      return new Uint8Array(await response.arrayBuffer());
    },
  };
}
