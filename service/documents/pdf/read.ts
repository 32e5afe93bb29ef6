/**
 * Reads an uploaded PDF, in a worker process, and normalizes it: forms and notes become part of the pages, and scripts
 * are removed. A file that couldn't be stamped later is refused now.
 */
import { EncryptedPDFError, PDFBool, PDFDocument, PDFName } from "@cantoo/pdf-lib";
import type { PdfPageSize } from "../../../domain/api/documents.ts";
import { MAX_PDF_PAGES } from "../../../domain/signing.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import { isolateContent, SAVE_OPTIONS, separatePages } from "./content.ts";
import { readPageBoxes } from "./draw.ts";
import { drawFormFields, flatten } from "./flatten.ts";
import { mergeLayers } from "./layers.ts";
import { pageGeometry } from "./page-geometry.ts";
import type { Mark } from "./stamp.ts";

export interface ReadPdf {
  pdf: Uint8Array;
  pages: PdfPageSize[];
}

const refusePdf = (why: string) => refuse("INVALID_BODY", why);

export async function readPdf(content: Uint8Array): Promise<ReadPdf> {
  if (!Buffer.from(content.subarray(0, 1_024)).includes("%PDF-")) {
    throw refusePdf("This is no PDF. Save the document as a PDF first.");
  }
  try {
    return await normalizePdf(content);
  } catch (error) {
    if (error instanceof Refusal) throw error;
    if (error instanceof EncryptedPDFError) {
      const opens = await readPageBoxes(content).then(
        () => true,
        () => false,
      );
      throw refusePdf(
        opens
          ? "This PDF is protected against changes. Print it into a new PDF, and upload that."
          : "This PDF is protected with a password. Save a copy without one, and upload that.",
      );
    }
    throw refusePdf(
      "This PDF is damaged and can't be read. Open it, print it into a new PDF, and upload that.",
    );
  }
}

async function normalizePdf(content: Uint8Array): Promise<ReadPdf> {
  const document = await PDFDocument.load(content, { updateMetadata: false });
  if (document.catalog.lookupMaybe(PDFName.of("NeedsRendering"), PDFBool)?.asBoolean()) {
    throw refusePdf(
      "Only Adobe Reader shows this kind of form. Print it into a new PDF there, and upload that.",
    );
  }
  separatePages(document);
  const pages = document.getPages();
  if (pages.length === 0) throw refusePdf("This PDF has no pages.");
  if (pages.length > MAX_PDF_PAGES) {
    throw refusePdf(`This PDF has ${pages.length} pages. At most ${MAX_PDF_PAGES} can be signed.`);
  }
  if (!mergeLayers(document)) {
    throw refusePdf(
      "This PDF hides a layer, on the screen or on paper, so not everybody would read the same. Print it into a new PDF, and upload that.",
    );
  }
  const texts = drawFormFields(document);
  const marks: Mark[] = [];
  // Programs treat odd page boxes differently. Each page gets the box that people see.
  const drawn = await readPageBoxes(content);
  if (drawn.length !== pages.length) throw new Error("Two programs find different pages.");
  for (const [at, page] of pages.entries()) {
    const { view, rotate } = drawn[at] as (typeof drawn)[number];
    const [left, bottom, right, top] = view;
    page.setMediaBox(left, bottom, right - left, top - bottom);
    page.setCropBox(left, bottom, right - left, top - bottom);
    page.node.set(PDFName.of("Rotate"), document.context.obj(rotate));
    page.node.delete(PDFName.of("AA"));
    isolateContent(document, page);
    for (const filled of flatten(page, texts)) marks.push({ ...filled, page: at, kind: "lines" });
  }
  for (const key of ["AcroForm", "OpenAction", "AA", "Names", "Perms", "Collection"]) {
    document.catalog.delete(PDFName.of(key));
  }
  // Loaded only if needed, because loading the typesetter takes longer than reading most files.
  if (marks.length > 0) await (await import("./stamp.ts")).addMarks(document, marks);
  const pdf = await document.save(SAVE_OPTIONS);
  // In some damaged files, pdf-lib writes what pdf.js can't read.
  await readPageBoxes(pdf);
  return { pdf, pages: pages.map(pageGeometry).map(({ width, height }) => ({ width, height })) };
}
