/**
 * Draws a page as a picture, in the workshop: whoever signs needs no PDF program, and phones that are years old show it
 * too. Nothing that a file holds reaches their browser.
 */
import { fileURLToPath } from "node:url";
import { getDocument, type PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { type Mark, stampPdf } from "./stamp.ts";

/** Sharp on screens with twice the pixels. */
const WIDTH = 1_640;
const MOST_PIXELS = 12_000_000;
const LONGEST_SIDE = 16_000;
const QUALITY = 80;

const folder = (name: string) => fileURLToPath(import.meta.resolve(`pdfjs-dist/${name}/`));

interface Drawing {
  pdf: Uint8Array;
  page: number;
  /** What has been filled in on it. */
  marks: Mark[];
}

export async function drawPage({ pdf, page, marks }: Drawing): Promise<Uint8Array> {
  const shown = marks.length > 0 ? await stampPdf({ pdf, marks }) : pdf;
  return opened(shown, async (document) => {
    const one = await document.getPage(page + 1);
    const { width, height } = one.getViewport({ scale: 1 });
    const scale = Math.min(
      WIDTH / width,
      Math.sqrt(MOST_PIXELS / (width * height)),
      LONGEST_SIDE / Math.max(width, height),
    );
    const viewport = one.getViewport({ scale });
    const factory = document.canvasFactory as CanvasFactory;
    const { canvas } = factory.create(Math.ceil(viewport.width), Math.ceil(viewport.height));
    await one.render({ canvas: canvas as never, viewport }).promise;
    return canvas.toBuffer("image/jpeg", QUALITY);
  });
}

interface CanvasFactory {
  create(
    width: number,
    height: number,
  ): { canvas: { toBuffer(type: string, quality: number): Buffer } };
}

/** Each page's box as it is seen, and how it is turned. */
export const drawnPages = (pdf: Uint8Array) =>
  opened(pdf, async (document) => {
    const pages: { view: [number, number, number, number]; rotate: 0 | 90 | 180 | 270 }[] = [];
    for (let at = 1; at <= document.numPages; at++) {
      const { view, rotate } = await document.getPage(at);
      pages.push({ view, rotate } as (typeof pages)[number]);
    }
    return pages;
  });

async function opened<T>(
  pdf: Uint8Array,
  use: (document: PDFDocumentProxy) => Promise<T>,
): Promise<T> {
  const task = getDocument({
    // A copy, since it is taken away from whoever hands it over, and no Buffer.
    data: new Uint8Array(pdf),
    isEvalSupported: false,
    standardFontDataUrl: folder("standard_fonts"),
    cMapUrl: folder("cmaps"),
    wasmUrl: folder("wasm"),
    iccUrl: folder("iccs"),
    verbosity: 0,
  });
  try {
    return await use(await task.promise);
  } finally {
    await task.destroy();
  }
}
