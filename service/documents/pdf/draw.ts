/**
 * Draws a page as a picture, in a worker process. So signers need no PDF program, old phones can show the page, and
 * nothing in the file can harm the browser.
 */
import { fileURLToPath } from "node:url";
import { getDocument, type PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { type Mark, stampPdf } from "./stamp.ts";

/** Pixels. Sharp on high-resolution screens. */
const WIDTH = 1_640;
const MAX_PIXELS = 12_000_000;
const MAX_SIDE = 16_000;
const QUALITY = 80;

const folder = (name: string) => fileURLToPath(import.meta.resolve(`pdfjs-dist/${name}/`));

interface Drawing {
  pdf: Uint8Array;
  page: number;
  marks: Mark[];
}

export async function drawPage({ pdf, page, marks }: Drawing): Promise<Uint8Array> {
  const stamped = marks.length > 0 ? await stampPdf({ pdf, marks }) : pdf;
  return withPdf(stamped, async (document) => {
    const pdfPage = await document.getPage(page + 1);
    const { width, height } = pdfPage.getViewport({ scale: 1 });
    const scale = Math.min(
      WIDTH / width,
      Math.sqrt(MAX_PIXELS / (width * height)),
      MAX_SIDE / Math.max(width, height),
    );
    const viewport = pdfPage.getViewport({ scale });
    const factory = document.canvasFactory as CanvasFactory;
    const { canvas } = factory.create(Math.ceil(viewport.width), Math.ceil(viewport.height));
    await pdfPage.render({ canvas: canvas as never, viewport }).promise;
    return canvas.toBuffer("image/jpeg", QUALITY);
  });
}

interface CanvasFactory {
  create(
    width: number,
    height: number,
  ): { canvas: { toBuffer(type: string, quality: number): Buffer } };
}

/** Returns the visible box and the rotation of each page. */
export const readPageBoxes = (pdf: Uint8Array) =>
  withPdf(pdf, async (document) => {
    const pages: { view: [number, number, number, number]; rotate: 0 | 90 | 180 | 270 }[] = [];
    for (let at = 1; at <= document.numPages; at++) {
      const { view, rotate } = await document.getPage(at);
      pages.push({ view, rotate } as (typeof pages)[number]);
    }
    return pages;
  });

async function withPdf<T>(
  pdf: Uint8Array,
  use: (document: PDFDocumentProxy) => Promise<T>,
): Promise<T> {
  const task = getDocument({
    // A copy, because pdf.js takes the array away. It doesn't accept a Buffer.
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
