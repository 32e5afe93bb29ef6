/** Opens a PDF for drawing. It is a stranger's file: what reads it runs beside the page, and is ended when it hangs. */
import type { PDFDocumentProxy } from "pdfjs-dist";
import workerAddress from "pdfjs-dist/legacy/build/pdf.worker.min.mjs?url";
import type { PdfPageSize } from "../../../domain/api/documents.ts";
import { MAX_PDF_PAGES } from "../../../domain/signing.ts";
import { turns } from "../../ui/turns.ts";
import { packagedFiles } from "./packaged-files.ts";

export interface OpenPdf {
  /** As they are seen, turned and cropped. */
  pages: readonly PdfPageSize[];
  /** So many pixels wide. What is no longer needed stops being drawn. */
  draw: (page: number, width: number, unneeded: AbortSignal) => Promise<HTMLCanvasElement>;
}

const PATIENCE = 30_000;
const AT_ONCE = 50;
/** What a browser still draws, and a computer holds a few of. */
const MOST_PIXELS = 16_000_000;
const LONGEST_SIDE = 16_000;
/** Larger ones are left out: unpacked, some would take more memory than there is. */
const MOST_IN_PICTURE = 150_000_000;

const loadReader = () => import("pdfjs-dist/legacy/build/pdf.mjs");
const startWorker = () => new Worker(workerAddress, { type: "module" });
let ready: Worker | undefined;

/** To start takes as long as to draw a few pages, so it begins before there is a PDF. */
export function prepareToOpen(): void {
  ready ??= startWorker();
  // Fails again, and is told, once a PDF is opened.
  loadReader().catch(() => {});
}

export function openPdf(data: Uint8Array): { opened: Promise<OpenPdf>; close: () => void } {
  const worker = ready ?? startWorker();
  ready = undefined;
  const life = new AbortController();
  const ended = new Promise<never>((_, reject) =>
    life.signal.addEventListener("abort", () => reject(life.signal.reason)),
  );
  // Nobody may be waiting by then.
  ended.catch(() => {});
  function close() {
    // Its own way to close waits for an answer of the worker, which may never come.
    worker.terminate();
    life.abort(new Error("This PDF takes too long to read."));
  }

  /** What hangs takes the whole document along: the worker does one thing after the other. */
  async function inTime<T>(work: Promise<T>): Promise<T> {
    const timer = setTimeout(close, PATIENCE);
    try {
      return await Promise.race([work, ended]);
    } finally {
      clearTimeout(timer);
    }
  }

  async function open(): Promise<OpenPdf> {
    const { getDocument, PDFWorker } = await loadReader();
    const document = await getDocument({
      // It is taken away from whoever hands it over.
      data: data.slice(),
      worker: PDFWorker.create({ port: worker }),
      isEvalSupported: false,
      useWorkerFetch: false,
      BinaryDataFactory: packagedFiles,
      maxImageSize: MOST_IN_PICTURE,
      verbosity: 0,
    }).promise;
    if (document.numPages > MAX_PDF_PAGES) {
      throw new Error(
        `This PDF has ${document.numPages} pages. At most ${MAX_PDF_PAGES} can be signed.`,
      );
    }
    const pages: PdfPageSize[] = [];
    while (pages.length < document.numPages) {
      const next = Math.min(AT_ONCE, document.numPages - pages.length);
      const numbers = Array.from({ length: next }, (_, at) => pages.length + at + 1);
      pages.push(...(await Promise.all(numbers.map((number) => sizeOf(document, number)))));
    }
    // Whoever has opened one soon opens the next.
    requestIdleCallback(prepareToOpen);
    const inTurn = turns();
    return {
      pages,
      draw(page, width, unneeded) {
        const stop = AbortSignal.any([life.signal, unneeded]);
        return inTurn(async () => {
          stop.throwIfAborted();
          return inTime(drawPage(document, page, width, stop));
        });
      },
    };
  }
  return { opened: inTime(open()), close };
}

async function sizeOf(document: PDFDocumentProxy, number: number): Promise<PdfPageSize> {
  const { width, height } = (await document.getPage(number)).getViewport({ scale: 1 });
  return { width, height };
}

async function drawPage(
  document: PDFDocumentProxy,
  at: number,
  wanted: number,
  stop: AbortSignal,
): Promise<HTMLCanvasElement> {
  const page = await document.getPage(at + 1);
  stop.throwIfAborted();
  const { width, height } = page.getViewport({ scale: 1 });
  const scale = Math.min(
    wanted / width,
    Math.sqrt(MOST_PIXELS / (width * height)),
    LONGEST_SIDE / Math.max(width, height),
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

/** In words for whoever chose the file. */
export function whyNotShown(failure: unknown): string {
  const { name, message } = Object(failure) as Partial<Error>;
  if (name === "PasswordException") {
    return "This PDF is protected with a password. Save a copy without one, and choose that.";
  }
  if (name === "InvalidPDFException") {
    return "This PDF is damaged and can't be read. Open it, print it into a new PDF, and choose that.";
  }
  return message || "The document could not be shown.";
}
