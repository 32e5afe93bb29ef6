/**
 * Opens a PDF for drawing. A worker reads the file, and is ended if it hangs, because the file may come from a
 * stranger.
 */
import type { PDFDocumentProxy } from "pdfjs-dist";
import workerAddress from "pdfjs-dist/legacy/build/pdf.worker.min.mjs?url";
import type { PdfPageSize } from "../../../domain/api/documents.ts";
import { MAX_PDF_PAGES } from "../../../domain/signing.ts";
import { createQueue } from "../../ui/queue.ts";
import { packagedFiles } from "./packaged-files.ts";

export interface OpenPdf {
  /** The sizes as shown, so after rotating and cropping. */
  pages: readonly PdfPageSize[];
  /** `width` is in pixels. Abort `unneeded` to stop drawing. */
  draw: (page: number, width: number, unneeded: AbortSignal) => Promise<HTMLCanvasElement>;
}

const TIMEOUT_MS = 30_000;
const BATCH_SIZE = 50;
/** Browsers can still draw pages of this size, and the memory holds a few of them. */
const MAX_PIXELS = 16_000_000;
const MAX_SIDE_PX = 16_000;
/** Larger pictures are left out, because some would need more memory than there is. */
const MAX_PICTURE_PIXELS = 150_000_000;

const loadReader = () => import("pdfjs-dist/legacy/build/pdf.mjs");
const startWorker = () => new Worker(workerAddress, { type: "module" });
let readyWorker: Worker | undefined;

/** Starts the worker before a PDF is opened, because that takes as long as drawing a few pages. */
export function prepareToOpen(): void {
  readyWorker ??= startWorker();
  // Opening a PDF tries this again, and shows the error.
  loadReader().catch(() => {});
}

export function openPdf(data: Uint8Array): { opened: Promise<OpenPdf>; close: () => void } {
  const worker = readyWorker ?? startWorker();
  readyWorker = undefined;
  const life = new AbortController();
  const ended = new Promise<never>((_, reject) =>
    life.signal.addEventListener("abort", () => reject(life.signal.reason)),
  );
  // Prevents an unhandled rejection if nothing waits for it.
  ended.catch(() => {});
  function close() {
    // The library's own `destroy` waits for an answer of the worker, which may never come.
    worker.terminate();
    life.abort(new Error("This PDF takes too long to read."));
  }

  /**
   * Closes the whole document after a timeout. The worker runs one task after the other, so all others would wait, too.
   */
  async function withTimeout<T>(work: Promise<T>): Promise<T> {
    const timer = setTimeout(close, TIMEOUT_MS);
    try {
      return await Promise.race([work, ended]);
    } finally {
      clearTimeout(timer);
    }
  }

  async function open(): Promise<OpenPdf> {
    const { getDocument, PDFWorker } = await loadReader();
    const document = await getDocument({
      // The worker takes over the memory of this array, so it gets a copy.
      data: data.slice(),
      worker: PDFWorker.create({ port: worker }),
      isEvalSupported: false,
      useWorkerFetch: false,
      BinaryDataFactory: packagedFiles,
      maxImageSize: MAX_PICTURE_PIXELS,
      verbosity: 0,
    }).promise;
    if (document.numPages > MAX_PDF_PAGES) {
      throw new Error(
        `This PDF has ${document.numPages} pages. At most ${MAX_PDF_PAGES} can be signed.`,
      );
    }
    const pages: PdfPageSize[] = [];
    while (pages.length < document.numPages) {
      const next = Math.min(BATCH_SIZE, document.numPages - pages.length);
      const numbers = Array.from({ length: next }, (_, at) => pages.length + at + 1);
      pages.push(...(await Promise.all(numbers.map((number) => sizeOf(document, number)))));
    }
    // The user may soon open another PDF.
    requestIdleCallback(prepareToOpen);
    const inTurn = createQueue();
    return {
      pages,
      draw(page, width, unneeded) {
        const stop = AbortSignal.any([life.signal, unneeded]);
        return inTurn(async () => {
          stop.throwIfAborted();
          return withTimeout(drawPage(document, page, width, stop));
        });
      },
    };
  }
  return { opened: withTimeout(open()), close };
}

async function sizeOf(document: PDFDocumentProxy, number: number): Promise<PdfPageSize> {
  const { width, height } = (await document.getPage(number)).getViewport({ scale: 1 });
  return { width, height };
}

async function drawPage(
  document: PDFDocumentProxy,
  index: number,
  wantedWidth: number,
  stop: AbortSignal,
): Promise<HTMLCanvasElement> {
  const page = await document.getPage(index + 1);
  stop.throwIfAborted();
  const { width, height } = page.getViewport({ scale: 1 });
  const scale = Math.min(
    wantedWidth / width,
    Math.sqrt(MAX_PIXELS / (width * height)),
    MAX_SIDE_PX / Math.max(width, height),
  );
  const canvas = globalThis.document.createElement("canvas");
  canvas.width = Math.max(1, Math.floor(width * scale));
  canvas.height = Math.max(1, Math.floor(height * scale));
  const drawing = page.render({ canvas, viewport: page.getViewport({ scale }) });
  const cancel = () => drawing.cancel();
  stop.addEventListener("abort", cancel);
  try {
    await drawing.promise;
  } finally {
    stop.removeEventListener("abort", cancel);
  }
  page.cleanup();
  return canvas;
}

export function pdfErrorText(failure: unknown): string {
  const { name, message } = Object(failure) as Partial<Error>;
  if (name === "PasswordException") {
    return "This PDF is protected with a password. Save a copy without one, and choose that.";
  }
  if (name === "InvalidPDFException") {
    return "This PDF is damaged and can't be read. Open it, print it into a new PDF, and choose that.";
  }
  return message || "The document could not be shown.";
}
