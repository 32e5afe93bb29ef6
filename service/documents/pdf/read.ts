/**
 * Takes in a stranger's PDF, in the workshop. What comes out can be drawn and stamped: it holds its pages as they are
 * seen, with forms and notes as part of them, and nothing in it acts. What couldn't be stamped later is refused now.
 */
import { EncryptedPDFError, PDFBool, PDFDocument, PDFName } from "@cantoo/pdf-lib";
import type { PdfPageSize } from "../../../domain/api/documents.ts";
import { MAX_PDF_PAGES } from "../../../domain/signing.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import { closeContent, PLAINLY, partPages } from "./content.ts";
import { drawnPages } from "./draw.ts";
import { flatten, withAppearances } from "./flatten.ts";
import { mergeLayers } from "./layers.ts";
import { shownPage } from "./shown.ts";
import type { Mark } from "./stamp.ts";

export interface ReadPdf {
  pdf: Uint8Array;
  pages: PdfPageSize[];
}

const unreadable = (why: string) => refuse("INVALID_BODY", why);

export async function readPdf(content: Uint8Array): Promise<ReadPdf> {
  if (!Buffer.from(content.subarray(0, 1_024)).includes("%PDF-")) {
    throw unreadable("This is no PDF. Save the document as a PDF first.");
  }
  try {
    return await tidied(content);
  } catch (error) {
    if (error instanceof Refusal) throw error;
    if (error instanceof EncryptedPDFError) {
      const opens = await drawnPages(content).then(
        () => true,
        () => false,
      );
      throw unreadable(
        opens
          ? "This PDF is protected against changes. Print it into a new PDF, and upload that."
          : "This PDF is protected with a password. Save a copy without one, and upload that.",
      );
    }
    throw unreadable(
      "This PDF is damaged and can't be read. Open it, print it into a new PDF, and upload that.",
    );
  }
}

async function tidied(content: Uint8Array): Promise<ReadPdf> {
  const document = await PDFDocument.load(content, { updateMetadata: false });
  if (document.catalog.lookupMaybe(PDFName.of("NeedsRendering"), PDFBool)?.asBoolean()) {
    throw unreadable(
      "Only Adobe Reader shows this kind of form. Print it into a new PDF there, and upload that.",
    );
  }
  partPages(document);
  const pages = document.getPages();
  if (pages.length === 0) throw unreadable("This PDF has no pages.");
  if (pages.length > MAX_PDF_PAGES) {
    throw unreadable(`This PDF has ${pages.length} pages. At most ${MAX_PDF_PAGES} can be signed.`);
  }
  if (!mergeLayers(document)) {
    throw unreadable(
      "This PDF hides a layer, on the screen or on paper, so not everybody would read the same. Print it into a new PDF, and upload that.",
    );
  }
  const texts = withAppearances(document);
  const marks: Mark[] = [];
  // Programs differ in what they make of odd boxes. From here on there is nothing odd about them.
  const drawn = await drawnPages(content);
  if (drawn.length !== pages.length) throw new Error("Two programs find different pages.");
  for (const [at, page] of pages.entries()) {
    const { view, rotate } = drawn[at] as (typeof drawn)[number];
    const [left, bottom, right, top] = view;
    page.setMediaBox(left, bottom, right - left, top - bottom);
    page.setCropBox(left, bottom, right - left, top - bottom);
    page.node.set(PDFName.of("Rotate"), document.context.obj(rotate));
    page.node.delete(PDFName.of("AA"));
    closeContent(document, page);
    for (const filled of flatten(page, texts)) marks.push({ ...filled, page: at, kind: "lines" });
  }
  for (const acting of ["AcroForm", "OpenAction", "AA", "Names", "Perms", "Collection"]) {
    document.catalog.delete(PDFName.of(acting));
  }
  // Loading the typesetter takes longer than reading most files.
  if (marks.length > 0) await (await import("./stamp.ts")).layOver(document, marks);
  const pdf = await document.save(PLAINLY);
  // Of some damaged files one program makes what the other can't read.
  await drawnPages(pdf);
  return { pdf, pages: pages.map(shownPage).map(({ width, height }) => ({ width, height })) };
}
